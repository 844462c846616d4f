// Every error of the player ends it with status 1, after one message.

#pragma once

#include <cstdio>
#include <cstdlib>

template <typename... Values> [[noreturn]] void fail(const char* format, Values... values)
{
    std::fprintf(stderr, format, values...);
    std::exit(1);
}

[[noreturn]] inline void fail(const char* message)
{
    std::fputs(message, stderr);
    std::exit(1);
}

// The same for a system call, whose error is added to the text.
[[noreturn]] inline void fail_with_error(const char* what)
{
    std::perror(what);
    std::exit(1);
}
