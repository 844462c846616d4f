// The stack of inputs: files, and expansions of macros and loops. Messages show all of it.
#include "premac.hpp"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <memory>
#include <sys/stat.h>

namespace {

struct close_file {
    void operator()(FILE* file) const { fclose(file); }
};

struct include_entry {
    std::string name;
    include_type type;
    int index;        // a different number for each expansion; 0 for a file
    int conditionals; // number of open conditionals when this input began
    sb pushback = {}; // the text of an expansion
    int pushback_index = 0;
    std::unique_ptr<FILE, close_file> handle = nullptr;
    int line = 1;
};

} // namespace

std::vector<std::string> include_path;

static std::vector<include_entry> include_stack;
static constexpr size_t max_depth = 29;
static int errors;

// Messages ----------------------------------------------------------------------------------------

std::string input_place()
{
    std::string place;
    for (const include_entry& entry : include_stack)
        place += entry.name + ':' + std::to_string(entry.line - 1) + ' ';
    return place;
}

static void print_message(const char* format, va_list arguments)
{
    fputs(input_place().c_str(), stderr);
    char* text;
    if (vasprintf(&text, format, arguments) < 0)
        return;
    size_t length = strlen(text);
    fprintf(stderr, "%s%s", text, length && text[length - 1] == '\n' ? "" : "\n");
    free(text);
}

void report_error(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print_message(format, arguments);
    va_end(arguments);
    ++errors;
}

void report_warning(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print_message(format, arguments);
    va_end(arguments);
}

void fatal(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print_message(format, arguments);
    va_end(arguments);
    ++errors;
    quit();
}

void quit()
{
    bool complete = finish_output(!errors);
    if (stats)
        for (int i = 0; i < sb_classes; ++i)
            fprintf(stderr, "strings size %8d : %d\n", 1 << i, string_count[i]);
    exit(complete ? 0 : 1);
}

// The stack ---------------------------------------------------------------------------------------

bool new_file(const char* name)
{
    std::unique_ptr<FILE, close_file> file(fopen(name, "r"));
    struct stat status;
    if (!file || fstat(fileno(file.get()), &status) != 0 || S_ISDIR(status.st_mode))
        return false;
    check_input(name);
    if (include_stack.size() == max_depth)
        fatal("Unreasonable include depth (%ld).\n", long(max_depth + 1));
    include_entry& entry =
        include_stack.emplace_back(include_entry{name, include_file, 0, open_conditionals()});
    entry.handle = std::move(file);
    return true;
}

static bool is_used_up(const include_entry& entry)
{
    return entry.type != include_file && entry.pushback_index == entry.pushback.len;
}

void include_buf(const char* name, sb&& text, include_type type, int index)
{
    // Remove inputs that were read to their end. Each repetition of a loop adds an input, so a long
    // loop would otherwise fill the stack.
    while (!include_stack.empty() && is_used_up(include_stack.back()))
        include_pop();
    if (include_stack.size() == max_depth)
        fatal("unreasonable nesting.\n");
    include_entry& entry =
        include_stack.emplace_back(include_entry{name, type, index, open_conditionals()});
    entry.pushback = std::move(text);
}

void include_pop()
{
    include_stack.pop_back();
}

void exit_expansion()
{
    if (!in_expansion())
        return;
    close_conditionals(include_stack.back().conditionals);
    include_pop();
}

bool leave_include()
{
    auto is_file = [](const include_entry& entry) { return entry.type == include_file; };
    if (std::count_if(include_stack.begin(), include_stack.end(), is_file) < 2)
        return false;
    for (bool left = false; !left; include_pop()) {
        left = is_file(include_stack.back());
        close_conditionals(include_stack.back().conditionals);
    }
    return true;
}

void leave_files()
{
    include_stack.clear();
}

bool in_expansion()
{
    return !include_stack.empty() && include_stack.back().type != include_file;
}

int include_next_index()
{
    static int given;
    if (!unreasonable && given > 1000)
        fatal("Unreasonable expansion (-u turns off check).\n");
    return ++given;
}

int linecount()
{
    return include_stack.empty() ? 0 : include_stack.back().line;
}

// Lines -------------------------------------------------------------------------------------------

// The next byte of the innermost input, or -1 at its end.
static int get()
{
    include_entry& entry = include_stack.back();
    int c = -1;
    if (entry.pushback_index < entry.pushback.len)
        c = static_cast<unsigned char>(entry.pushback.ptr[entry.pushback_index++]);
    else if (entry.handle)
        c = getc_unlocked(entry.handle.get());
    entry.line += c == '\n';
    return c;
}

static void unget(int c)
{
    if (c == -1)
        return;
    include_entry& entry = include_stack.back();
    entry.line -= c == '\n';
    if (entry.handle)
        ungetc(c, entry.handle.get());
    else
        --entry.pushback_index;
}

static void include_print_line(FILE* stream)
{
    int width = 0;
    for (const include_entry& entry : include_stack)
        width += fprintf(stream, width ? ".%d" : "%4d", entry.line);
    fprintf(stream, "%*s", std::max(24 - width, 0), "");
}

static void start_copy()
{
    putc(comment_char, outfile);
    if (print_line_number)
        include_print_line(outfile);
}

bool get_line(sb& line)
{
    int c = -1;
    while (!include_stack.empty() && (c = get()) == -1) {
        FILE* file = include_stack.back().handle.get();
        if (file && ferror(file))
            report_error("The file can't be read to its end.\n");
        include_pop();
    }
    if (include_stack.empty())
        return false;
    unget(c);
    if (copysource)
        start_copy();

    for (;;) {
        c = get();
        if (c == '\r')
            continue;
        if (c == -1) {
            ++include_stack.back().line;
            report_warning("End of file not at start of line.\n");
            if (copysource)
                putc('\n', outfile);
            return true;
        }
        if (copysource)
            putc(c, outfile);
        if (c != '\n') {
            sb_add_char(line, c);
            continue;
        }
        int next = get();
        if (next != '+') {
            unget(next);
            return true;
        }
        if (copysource) {
            putc(comment_char, outfile);
            putc('+', outfile);
        }
        // Drop the character after the '+' too, unless it ends the line.
        next = get();
        if (next == '\n')
            unget(next);
    }
}
