// Messages start with a source file and line, by default the current ones (input_stack.cpp).
#include "messages.hpp"

#include "arena.hpp"
#include "input_stack.hpp"
#include "listing.hpp"
#include "object_library.hpp"
#include "options.hpp"

#include <cerrno>
#include <library_messages.hpp>
#include <string>

static int warning_count;
static int error_count;
static bool identified; // the heading was printed

int had_warnings()
{
    return warning_count;
}

int had_errors()
{
    return error_count;
}

static std::string text_of(const char* format, va_list arguments)
{
    va_list again;
    va_copy(again, arguments);
    std::string text(size_t(vsnprintf(nullptr, 0, format, again)), '\0');
    va_end(again);
    vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}

static void identify(const char* file)
{
    if (identified)
        return;
    identified = true;
    if (file)
        fprintf(stderr, "%s: ", file);
    fputs("Assembler messages:\n", stderr);
}

static void show_place(const char* file, unsigned line)
{
    identify(file);
    if (file)
        fprintf(stderr, "%s:%u: ", file, line);
}

static void koda_show_where()
{
    const char* file;
    unsigned line;
    koda_where(&file, &line);
    show_place(file, line);
}

static void report(const char* file, unsigned line, bool error, const char* format,
                   va_list arguments)
{
    if (!error && flag_no_warnings)
        return;
    ++(error ? error_count : warning_count);
    if (!file)
        koda_where(&file, &line);
    std::string text = text_of(format, arguments);
    show_place(file, line);
    fprintf(stderr, "%s%s\n", error ? "Error: " : "Warning: ", text.c_str());
    listing_message(file, line, (error ? "Error:" : "Warning:") + text);
}

void koda_warn(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    report(nullptr, 0, false, format, arguments);
    va_end(arguments);
}

void koda_warn_where(const char* file, unsigned line, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    report(file, line, false, format, arguments);
    va_end(arguments);
}

void koda_bad(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    report(nullptr, 0, true, format, arguments);
    va_end(arguments);
}

void koda_bad_where(const char* file, unsigned line, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    report(file, line, true, format, arguments);
    va_end(arguments);
}

void koda_perror(const char* format, const char* filename)
{
    // Get the text first: it may depend on errno, which printing can change.
    std::string reason = bfd_errmsg(bfd_get_error());
    koda_show_where();
    fprintf(stderr, format, filename);
    fprintf(stderr, ": %s\n", reason.c_str());
    errno = 0;
    bfd_set_error(bfd_error_no_error);
}

void koda_fatal(const char* format, ...)
{
    koda_show_where();
    fputs("Fatal error: ", stderr);
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stderr, format, arguments);
    va_end(arguments);
    fputc('\n', stderr);
    xexit(1);
}

void koda_assert(const char* file, int line, const char* function)
{
    koda_show_where();
    fputs("Internal error!\nAssertion failure", stderr);
    if (function)
        fprintf(stderr, " in %s", function);
    fprintf(stderr, " at %s line %d.\nPlease report this bug.\n", file, line);
    xexit(1);
}

void koda_abort(const char* file, int line, const char* function)
{
    koda_show_where();
    fprintf(stderr, "Internal error, aborting at %s line %d", file, line);
    if (function)
        fprintf(stderr, " in %s", function);
    fputs("\nPlease report this bug.\n", stderr);
    xexit(1);
}

static void library_message(const char* format, va_list arguments)
{
    koda_warn("%s", library_text(format, arguments).c_str());
}

void catch_library_messages()
{
    bfd_set_error_handler(library_message);
}
