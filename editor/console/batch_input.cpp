// Questions in batch mode: the answers are lines of standard input.

#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/define.hpp"
#include "core/errors.hpp"
#include "lisp/catch.hpp"

#include <cstdio>
#include <string>

// (read-batch-line PROMPT)
// Show PROMPT on standard output and return the next line of standard input, without its end.
// The end of the input is the error `end-of-file'.
static Lisp_Object read_batch_line(Lisp_Object prompt)
{
    check_string(prompt);
    std::fwrite(as_string(prompt).data, 1, size_t(as_string(prompt).size), stdout);
    std::fflush(stdout);
    std::string line;
    int c;
    while ((c = std::getc(stdin)) != EOF && c != '\n')
        line += char(c);
    if (c == EOF && line.empty())
        signal(errors.end_of_file, nil);
    return string_from_bytes(line.data(), int(line.size()));
}

constinit primitive batch_input_primitives[] = {
    {"read-batch-line", read_batch_line},
};

void register_symbols_batch_input()
{
    define_primitives(batch_input_primitives);
}
