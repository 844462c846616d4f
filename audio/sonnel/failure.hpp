// Every error ends the player with status 1, after one message. It is thrown to main(), so that the
// audio device still plays what it has received.

#pragma once

#include <cstdio>

struct failure {};

template <typename... Values> [[noreturn]] void fail(const char* format, Values... values)
{
    std::fprintf(stderr, format, values...);
    throw failure();
}

[[noreturn]] inline void fail(const char* message)
{
    std::fputs(message, stderr);
    throw failure();
}

// The same for a system call. Adds the system's text for the error.
[[noreturn]] inline void fail_with_error(const char* what)
{
    std::perror(what);
    throw failure();
}
