// Messages to standard error, which begin with the program's name, and the way out of the program.

#pragma once

#include <new>

// Ends the child process and the program.
[[noreturn]] void Exit(int status);

__attribute__((format(printf, 1, 2))) void complain(const char* format, ...);

// The same unless warnings are switched off.
__attribute__((format(printf, 1, 2))) void warn(const char* format, ...);

[[noreturn]] __attribute__((format(printf, 1, 2))) void fatal(const char* format, ...);

// Does work that needs memory; without any, the message tells what it was for and the program ends.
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
