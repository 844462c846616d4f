// All messages of the linker go through one formatter, which has these escapes:
//
//   %P program    %E the library's error   %S position in the script
//   %A section    %B file                  %I input statement
//   %R relocation %T demangled symbol
//   %C %D %G %H   position in a source; they take a file, a section and an offset
//   %V %v %W      a number, as 0000abcd, abcd or "    0xabcd"
//   %X the link has failed    %F the program ends after the message
//
// and printf's conversions for strings, characters and integers.
#pragma once

#include "tether.hpp"

#include <concepts>
#include <libiberty/libiberty.h>

// An argument of a message: a number, or a pointer such as the file for %B.
struct message_argument {
    uint64_t bits;

    template <std::integral T> message_argument(T number) : bits(uint64_t(number)) {}
    message_argument(const void* pointer) : bits(reinterpret_cast<uintptr_t>(pointer)) {}
};

void vfinfo(FILE* stream, const char* format, const message_argument* arguments);

template <class... T> void finfo(FILE* stream, const char* format, const T&... values)
{
    const message_argument arguments[] = {values..., 0};
    vfinfo(stream, format, arguments);
}

// Standard output and standard error may go to the same place, so write all earlier output first.
template <class... T> void einfo(const char* format, const T&... values)
{
    fflush(stdout);
    finfo(stderr, format, values...);
}

template <class... T> void info_msg(const char* format, const T&... values)
{
    finfo(stdout, format, values...);
}

// Call this only while a map file is open.
template <class... T> void minfo(const char* format, const T&... values)
{
    finfo(config.map_file, format, values...);
}

// For messages with %F, which end the program.
template <class... T> [[noreturn]] void fatal(const char* format, const T&... values)
{
    einfo(format, values...);
    xexit(1);
}

[[noreturn]] void info_assert(const char* file, int line);

inline void check(bool holds, const char* file = __builtin_FILE(), int line = __builtin_LINE())
{
    if (!holds)
        info_assert(file, line);
}

std::string demangle(const char* name);

// The symbols of FILE. If they can't be read, the program ends with the message FAILURE.
asymbol** symbols_of(bfd* file, const char* failure = "%B%F: could not read symbols: %E\n");
std::vector<arelent*> relocs_of(bfd* file, asection* section, asymbol** symbols);

void catch_library_messages();
// The library prints its messages with these.
void library_einfo(const char* format, ...);
void library_info(const char* format, ...);
void library_minfo(const char* format, ...);
