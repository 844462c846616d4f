#include "messages.hpp"

#include "devices.hpp"
#include "guarded_calls.hpp"
#include "settings.hpp"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

static void print_message(const char* format, va_list arguments)
{
    std::fprintf(stderr, "%s: ", Pn);
    std::vfprintf(stderr, format, arguments);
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
