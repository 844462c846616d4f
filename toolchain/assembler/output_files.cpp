// The object file is written only at the end of the run. If it would overwrite a source file, the
// run ends with an error, and the source file is kept. After other errors in the source, an old
// object file is removed.
#include "output_files.hpp"

#include "messages.hpp"
#include "object_library.hpp"
#include "options.hpp"

#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <libiberty/libiberty.h>
#include <output_check.hpp>
#include <sys/mman.h>
#include <target_names.hpp>
#include <unistd.h>
#include <utility>

bfd* stdoutput;

static int object_bytes;
static bool output_is_stale; // remove `out_file_name` at exit

static void remove_stale_output()
{
    if (output_is_stale)
        remove_output(out_file_name);
}

void check_sources(const std::vector<std::string>& files)
{
    for (const char* output : {out_file_name, listing_file_name})
        if (std::string input = output ? overwritten_input(output, files) : ""; !input.empty()) {
            output_is_stale = false;
            koda_fatal("the output `%s' would overwrite the source %s", output, input.c_str());
        }
}

void check_outputs(const std::vector<std::string>& sources)
{
    // Without sources, the standard input is assembled.
    check_sources(sources.empty() ? std::vector<std::string>{""} : sources);
    if (holds_source(out_file_name))
        koda_fatal("the object would overwrite the text file `%s'", out_file_name);
    std::error_code problem;
    auto place = [&](const char* name) {
        return std::filesystem::weakly_canonical(std::filesystem::absolute(name, problem), problem);
    };
    if (listing_file_name && place(listing_file_name) == place(out_file_name) &&
        !std::filesystem::is_other(out_file_name, problem)) // both may go to /dev/null
        koda_fatal("the listing would overwrite the object `%s'", out_file_name);
}

[[noreturn]] static void cannot(const char* what)
{
    koda_perror(what, out_file_name);
    xexit(1);
}

void output_file_create()
{
    if (strcmp(out_file_name, "-") == 0)
        koda_fatal("Can't open a bfd on stdout %s ", out_file_name);
    object_bytes = memfd_create("object", MFD_CLOEXEC);
    // Don't pass out_file_name here: if it is a directory, the library fails and does not say why.
    stdoutput = bfd_fdopenw("the object", library_target, dup(object_bytes));
    if (!stdoutput)
        cannot("FATAL: Can't create %s");
    bfd_set_format(stdoutput, bfd_object);
    bfd_set_arch_mach(stdoutput, bfd_arch_i386, 0);
    output_is_stale = true;
    xatexit(remove_stale_output);
}

void output_file_close()
{
    if (!bfd_close(std::exchange(stdoutput, nullptr)))
        cannot("FATAL: Can't close %s\n");
    bfd_set_error(bfd_error_system_call);
    int descriptor = create_output(out_file_name, O_WRONLY);
    FILE* file = descriptor < 0 ? nullptr : fdopen(descriptor, "w");
    if (!file)
        cannot("FATAL: Can't create %s");
    char block[1 << 16];
    off_t done = 0;
    for (ssize_t size; (size = pread(object_bytes, block, sizeof block, done)) > 0; done += size)
        if (fwrite(block, 1, size_t(size), file) != size_t(size))
            cannot("FATAL: Can't write %s");
    if (fclose(file) != 0 || !name_output(out_file_name, false))
        cannot("FATAL: Can't write %s");
    output_is_stale = had_errors() && !flag_always_generate_output;
}
