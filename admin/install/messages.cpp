#include "messages.hpp"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

const char* program_name;

void report_error(int status, int error_number, const char* format, ...)
{
    std::fflush(stdout);
    std::fprintf(stderr, "%s: ", program_name);
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
    if (error_number != 0)
        std::fprintf(stderr, ": %s", std::strerror(error_number));
    std::fputc('\n', stderr);
    if (status != 0)
        std::exit(status);
}
