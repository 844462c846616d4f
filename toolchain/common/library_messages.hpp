// The messages of the object-file library. Their formats have the conversions of printf for texts,
// characters and integers, and two of their own: %pA is a section, %pB a file.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>

struct bfd;

// What a handler of such messages has to say.
std::string library_text(const char* format, va_list arguments);

// For formats that know more than these. Adds VALUE, a number or a pointer, to TEXT as the conversion of
// printf at FORMAT, behind its '%', wants it, and goes past that. Returns false if there is none.
bool add_conversion(std::string& text, const char*& format, uint64_t value);

// Members of archives are shown behind these.
std::string shown_name(const bfd* file);
