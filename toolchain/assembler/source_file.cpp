#include "source_file.hpp"

#include "messages.hpp"
#include "object_library.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>

static input_file_save current;
static char buf[input_file_buffer_size]; // the scrubber's input

input_file_save input_file_push()
{
    input_file_save saved = std::move(current);
    current = {};
    saved.scrubber = app_push();
    return saved;
}

void input_file_pop(input_file_save&& saved)
{
    app_pop(std::move(saved.scrubber));
    current = std::move(saved);
}

// If the first line is "#NO_APP", the file is scrubbed already. Any first line that begins with #
// becomes a comment or an empty line, but is not removed, so that line numbers stay correct.
static void read_first_line()
{
    int c = getc(current.f_in);
    if (c != '#') {
        if (c != EOF)
            ungetc(c, current.f_in);
        return;
    }
    c = getc(current.f_in);
    if (c == 'N') {
        char line[80] = "";
        if (fgets(line, sizeof line, current.f_in) && strcmp(line, "O_APP\n") == 0)
            current.preprocess = false;
        c = strchr(line, '\n') ? '\n' : '#';
    } else if (c != '\n') {
        c = '#';
    }
    ungetc(c, current.f_in);
}

void input_file_open(const char* name, bool preprocess)
{
    koda_check(name != nullptr);
    app_pop({}); // forget text after the .end of the previous file
    current.lines = 0;
    current.in_line = false;
    current.preprocess = preprocess;
    current.file_name = *name ? name : "{standard input}";
    current.f_in = *name ? fopen(name, "r") : stdin;
    if (!current.f_in) {
        bfd_set_error(bfd_error_system_call);
        int reason = errno;
        koda_bad("Can't open %s for reading.", name);
        errno = reason;
        koda_perror("%s", name);
        return;
    }
    read_first_line();
}

void input_file_close()
{
    if (current.f_in && current.f_in != stdin && fclose(current.f_in) != 0) {
        bfd_set_error(bfd_error_system_call);
        koda_perror("Can't close %s", current.file_name.c_str());
    }
    current.f_in = nullptr;
}

static size_t read_block(char* where)
{
    if (feof(current.f_in)) // else a terminal would be asked for more
        return 0;
    size_t size = fread(where, 1, input_file_buffer_size, current.f_in);
    if (size == 0 && ferror(current.f_in)) {
        koda_bad("Can't read from %s: %s", current.file_name.c_str(), strerror(errno));
        clearerr(current.f_in);
    }
    return size;
}

static size_t input_file_get(const char** block)
{
    *block = buf;
    size_t size = read_block(buf);
    current.lines += unsigned(std::count(buf, buf + size, '\n'));
    if (size > 0)
        current.in_line = buf[size - 1] != '\n';
    return size;
}

void warn_in_source(long lines_left, const char* what)
{
    koda_warn_where(current.file_name.c_str(), current.lines - unsigned(lines_left) + 1, "%s",
                    what);
}

void warn_at_end_of_file(const char* what)
{
    koda_warn_where(current.file_name.c_str(), current.lines + current.in_line, "end of file %s",
                    what);
}

void fail_at_end_of_file(const char* what)
{
    koda_bad_where(current.file_name.c_str(), current.lines + current.in_line, "end of file %s",
                   what);
}

char* input_file_give_next_buffer(char* where)
{
    if (!current.f_in)
        return nullptr;
    size_t size = current.preprocess ? do_scrub_chars(input_file_get, where, input_file_buffer_size)
                                     : read_block(where);
    if (size == 0) {
        input_file_close();
        return nullptr;
    }
    return where + size;
}
