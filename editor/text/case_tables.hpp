// Case tables: how characters change case, and which are equal when case is ignored.
//
// A table is four strings of 256 bytes, indexed by character:
//   down         the lower-case form
//   up           the next character with the same lower-case form, in a cycle
//   canonical    one character that stands for all that are equal to this one
//   equivalence  the next of these equal characters, in a cycle
#pragma once

#include "core/object.hpp"
#include "text/buffer.hpp"
#include "text/letters.hpp"

extern Lisp_Object standard_down_table, standard_up_table, standard_canonical_table,
    standard_equivalence_table;

// The address is valid until the next garbage collection.
inline const unsigned char* case_bytes(Lisp_Object table)
{
    return reinterpret_cast<const unsigned char*>(as_string(table).data);
}
inline unsigned char downcase_byte(const buffer* b, unsigned char c)
{
    return case_bytes(b->case_down_table)[c];
}
inline unsigned char upcase_byte(const buffer* b, unsigned char c)
{
    return downcase_byte(b, c) == c ? case_bytes(b->case_up_table)[c] : c;
}

// Converts a character to upper or lower case. The buffer's tables apply only to characters of one byte.
inline char32_t with_case(const buffer* b, char32_t code, bool upper)
{
    if (0x80 <= code && code < damaged)
        return with_case(code, upper);
    auto byte = (unsigned char)code;
    return code_of_byte(upper ? upcase_byte(b, byte) : downcase_byte(b, byte));
}
inline bool is_lower_case(const buffer* b, char32_t code)
{
    return with_case(b, code, true) != code;
}
inline bool is_upper_case(const buffer* b, char32_t code)
{
    return with_case(b, code, false) != code;
}

Lisp_Object upcase(Lisp_Object object, Lisp_Object buffer);
Lisp_Object downcase(Lisp_Object object, Lisp_Object buffer);
Lisp_Object upcase_initials(Lisp_Object object, Lisp_Object buffer);
Lisp_Object upcase_region(Lisp_Object start, Lisp_Object end, Lisp_Object buffer);
Lisp_Object upcase_initials_region(Lisp_Object start, Lisp_Object end, Lisp_Object buffer);
