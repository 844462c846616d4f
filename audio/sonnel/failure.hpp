// These functions print a message and end the player with status 1. They throw an exception, so
// that the audio device still plays what it has received.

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

// For failed system calls: adds the system's text for the error.
[[noreturn]] inline void fail_with_error(const char* what)
{
    std::perror(what);
    throw failure();
}
