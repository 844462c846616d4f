// The object-file library, and the types of a 32-bit target.
//
// The library's addresses have 64 bits. Ours have 32, and sums wrap as they do on the target.
#pragma once

#ifndef PACKAGE // bfd.h requires PACKAGE and PACKAGE_VERSION
#define PACKAGE "koda"
#define PACKAGE_VERSION ""
#endif
#include <bfd.h>

#include <cstdint>

using segT = asection*;
using addressT = uint32_t;
using offsetT = int32_t;

constexpr offsetT wrapping_add(offsetT a, offsetT b)
{
    return offsetT(uint32_t(a) + uint32_t(b));
}

constexpr offsetT wrapping_subtract(offsetT a, offsetT b)
{
    return offsetT(uint32_t(a) - uint32_t(b));
}

extern bfd* stdoutput; // the object being written

extern segT text_section, data_section, bss_section;
extern segT reg_section;  // holds the symbols that name registers
extern segT expr_section; // holds the symbols that stand for expressions
inline const segT absolute_section = bfd_abs_section_ptr;
inline const segT undefined_section = bfd_und_section_ptr;

// Whether SEGMENT is a real section, which has addresses of its own.
inline bool is_normal_section(segT segment)
{
    return segment != absolute_section && segment != undefined_section && segment != reg_section &&
           segment != expr_section && !bfd_is_com_section(segment);
}
