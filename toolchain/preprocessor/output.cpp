// The file of -o is written only after all inputs were read without errors: a partial output would
// look complete, and an included file may be the output itself.
#include "premac.hpp"

#include <cerrno>
#include <fcntl.h>
#include <output_check.hpp>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>

FILE* outfile = stdout;

static const char* output_name; // null: the standard output

void keep_output_for(const char* name)
{
    if (name[0] == '-' && name[1])
        fatal("-o needs a file name, not `%s'.\n", name);
    output_name = name;
    outfile = fdopen(memfd_create("output", MFD_CLOEXEC), "w+");
    if (!outfile) {
        perror("Can't create a temporary file");
        exit(1);
    }
}

void check_input(const char* name)
{
    if (!output_name || overwritten_input(output_name, {name}).empty())
        return;
    const char* output = std::exchange(output_name, nullptr);
    fatal("The output `%s' would overwrite the source %s.\n", output, name);
}

bool replaces_text()
{
    return output_name && holds_text(output_name);
}

bool finish_output(bool complete)
{
    bool lost = fflush(outfile) != 0 || ferror(outfile);
    if (output_name && complete && !lost) {
        remove_output_when_interrupted(output_name);
        // Do not empty the file first: another process, such as a second make, may be reading it.
        int file = open(output_name, O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
        if (file < 0) {
            fprintf(stderr, "%s: Can't open output file `%s'.\n", program_invocation_name,
                    output_name);
            return false;
        }
        FILE* text = std::exchange(outfile, fdopen(file, "w"));
        rewind(text);
        for (int c; (c = getc(text)) != EOF;)
            putc(c, outfile);
        lost = fflush(outfile) != 0 || ferror(outfile);
        if (!lost) // an old file may be longer; devices have no length
            lost = ftruncate(file, ftello(outfile)) != 0 && errno != EINVAL;
    }
    if (lost) {
        perror("Can't write the output");
        complete = false;
    }
    if (output_name && !complete)
        remove_output(output_name);
    return complete;
}
