#include "messages.hpp"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

const char* program_name;

void report_error(int status, int error_number, const char* format, ...)
{
    char* message;
    va_list arguments;
    va_start(arguments, format);
    if (vasprintf(&message, format, arguments) < 0)
        message = nullptr;
    va_end(arguments);
    std::fflush(stdout);
    // One write per message: several installations may share a terminal or log.
    std::fprintf(stderr, "%s: %s%s%s\n", program_name, message != nullptr ? message : format,
                 error_number != 0 ? ": " : "",
                 error_number != 0 ? std::strerror(error_number) : "");
    std::free(message);
    if (status != 0)
        std::exit(status);
}
