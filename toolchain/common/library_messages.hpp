// Formatting of the object-file library's messages. Their formats have printf's conversions for
// strings, characters and integers, and two more: %pA is a section, %pB a file.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>

struct bfd;

std::string library_text(const char* format, va_list arguments);

// Formats VALUE, a number or a pointer, by the printf conversion at FORMAT (after its '%'), appends
// it to TEXT and moves FORMAT past the conversion. Returns false if there is none.
bool add_conversion(std::string& text, const char*& format, uint64_t value);

// The file's name; for a member of an archive, ARCHIVE(MEMBER).
std::string shown_name(const bfd* file);
