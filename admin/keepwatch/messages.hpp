// Functions that print messages or end the program. Messages go to standard error, after the
// program's name.

#pragma once

#include <new>

// Ends the child process and the program.
[[noreturn]] void Exit(int status);

__attribute__((format(printf, 1, 2))) void complain(const char* format, ...);

// Like complain(), unless warnings are off.
__attribute__((format(printf, 1, 2))) void warn(const char* format, ...);

[[noreturn]] __attribute__((format(printf, 1, 2))) void fatal(const char* format, ...);

// Runs work that allocates memory. If there is no memory left, prints the message and ends the
// program.
template <typename Work, typename... Arguments>
decltype(auto) with_memory(Work work, const char* format, Arguments... arguments)
{
    try {
        return work();
    } catch (const std::bad_alloc&) {
        if constexpr (sizeof...(arguments) == 0)
            fatal("%s", format);
        else
            fatal(format, arguments...);
    }
}
