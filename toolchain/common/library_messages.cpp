#include "library_messages.hpp"

#define PACKAGE "toolchain" // bfd.h requires PACKAGE and PACKAGE_VERSION
#define PACKAGE_VERSION ""
#include <bfd.h>

#include <cstdio>
#include <cstring>

std::string shown_name(const bfd* file)
{
    std::string name = file->filename;
    return file->my_archive ? std::string(file->my_archive->filename) + "(" + name + ")" : name;
}

bool add_conversion(std::string& text, const char*& format, uint64_t value)
{
    const char* flags_end = format + strspn(format, "-#0123456789");
    const char* letter = flags_end + strspn(flags_end, "lz");
    if (!*letter || !strchr("sducx", *letter))
        return false;
    std::string specification = "%" + std::string(format, flags_end);
    format = letter + 1;
    if (*letter == 's') {
        auto string = reinterpret_cast<const char*>(value);
        if (specification.size() == 1) {
            text += string ? string : "(null)";
            return true;
        }
        std::string padded(strlen(string) + 64, '\0');
        padded.resize(
            size_t(snprintf(padded.data(), padded.size(), (specification + "s").c_str(), string)));
        text += padded;
        return true;
    }
    if (letter == flags_end) // without l or z, the value is an int
        value = *letter == 'd' ? uint64_t(int64_t(int32_t(value))) : uint32_t(value);
    if (*letter == 'c')
        specification += 'c';
    else
        specification += std::string("l") + *letter;
    char piece[64];
    snprintf(piece, sizeof piece, specification.c_str(), value);
    text += piece;
    return true;
}

// Reads each argument as a uint64_t, because on x86-64, each integer or pointer takes one 64-bit
// slot of a va_list.
std::string library_text(const char* format, va_list arguments)
{
    std::string text;
    while (const char* escape = strchr(format, '%')) {
        text.append(format, escape);
        format = escape + 1;
        if (*format == '%') {
            text += *format++;
            continue;
        }
        auto value = va_arg(arguments, uint64_t);
        if (*format == 'p' && (format[1] == 'A' || format[1] == 'B')) {
            text += format[1] == 'A' ? reinterpret_cast<const asection*>(value)->name
                                     : shown_name(reinterpret_cast<const bfd*>(value));
            format += 2;
        } else if (!add_conversion(text, format, value)) {
            text += '%'; // an unknown conversion is shown unchanged
        }
    }
    return text + format;
}
