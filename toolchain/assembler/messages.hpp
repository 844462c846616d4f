// Warnings and errors, which go to standard error and are counted.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <source_location>

[[gnu::format(printf, 1, 2)]] void koda_warn(const char* format, ...);
[[gnu::format(printf, 3, 4)]] void koda_warn_where(const char* file, unsigned line,
                                                   const char* format, ...);
[[gnu::format(printf, 1, 2)]] void koda_bad(const char* format, ...);
[[gnu::format(printf, 3, 4)]] void koda_bad_where(const char* file, unsigned line,
                                                  const char* format, ...);

// Prints an error without counting it. FORMAT has a %s for the file name; the error text of the
// object library is added.
[[gnu::format(printf, 1, 0)]] void koda_perror(const char* format, const char* filename);

// These end the run with status 1.
[[noreturn, gnu::format(printf, 1, 2)]] void koda_fatal(const char* format, ...);
[[noreturn]] void koda_assert(const char* file, int line, const char* function);
[[noreturn]] void koda_abort(const char* file, int line, const char* function);

inline void koda_check(bool sound, std::source_location at = std::source_location::current())
{
    if (!sound) [[unlikely]]
        koda_assert(at.file_name(), int(at.line()), at.function_name());
}

int had_warnings();
int had_errors();

// Reports messages of the object library as our warnings.
void catch_library_messages();
