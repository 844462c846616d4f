// Character arguments of primitives.
#pragma once

#include "core/errors.hpp"

// Any integer is accepted as a character; its low byte is used.
inline Lisp_Object character_argument(Lisp_Object x)
{
    while (!is_integer(x))
        x = signal_wrong_type_continuable(predicates.characterp, x);
    return x;
}
inline unsigned char character_byte(Lisp_Object character)
{
    return character.word & 0xff;
}
