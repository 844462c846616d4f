// The file of -o is written when everything has been read without an error: a part of it would look
// whole, and an input may turn out to be the same file.
#include "premac.hpp"

#include <cerrno>
#include <output_check.hpp>
#include <utility>

FILE* outfile = stdout;

static const char* output_name; // none: the standard output
static char* kept_text;
static size_t kept_size;

void keep_output_for(const char* name)
{
    output_name = name;
    outfile = open_memstream(&kept_text, &kept_size);
}

void spare_input(const char* name)
{
    if (!output_name || overwritten_input(output_name, {name}).empty())
        return;
    const char* output = std::exchange(output_name, nullptr);
    fatal("The output `%s' would overwrite the source %s.\n", output, name);
}

bool forget_output()
{
    return std::exchange(output_name, nullptr);
}

bool finish_output(bool complete)
{
    if (output_name && complete) {
        fclose(outfile);
        outfile = fopen(output_name, "w");
        if (!outfile) {
            fprintf(stderr, "%s: Can't open output file `%s'.\n", program_invocation_name,
                    output_name);
            return false;
        }
        fwrite(kept_text, 1, kept_size, outfile);
    }
    if (fflush(outfile) != 0 || ferror(outfile)) {
        perror("Can't write the output");
        complete = false;
    }
    if (output_name && !complete)
        remove_output(output_name);
    return complete;
}
