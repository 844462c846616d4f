#include "messages.hpp"

#include "devices.hpp"
#include "guarded_calls.hpp"
#include "settings.hpp"
#include "visible_text.hpp"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

// One write per message, so that the messages of several runs do not mix.
static void print_message(const char* format, va_list arguments)
{
    char* text;
    if (vasprintf(&text, format, arguments) < 0)
        return;
    std::string_view line = text;
    const bool is_whole = line.ends_with('\n');
    line.remove_suffix(is_whole);
    std::fprintf(stderr, "%s: %s%s", Pn, visible(line).c_str(), is_whole ? "\n" : "");
    std::free(text);
}

void complain(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print_message(format, arguments);
    va_end(arguments);
}

void warn(const char* format, ...)
{
    if (Fwarn)
        return;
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
    Exit(1);
}

void Exit(int status)
{
    childx();
    if (DCrebuilt)
        warn("WARNING: %s was updated.\n", device_cache_path());
    std::exit(status);
}
