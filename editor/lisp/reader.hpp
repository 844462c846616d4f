// Turning text into Lisp objects.
#pragma once

#include "core/errors.hpp"

// SOURCE: a buffer, marker or stream record, or a function that gives the characters.
Lisp_Object read_object(Lisp_Object source);
Lisp_Object read_from_string(Lisp_Object string, Lisp_Object start, Lisp_Object end);

// ---- #s(TYPE KEYWORD VALUE ...)

void define_structure_type(Lisp_Object type,
                           bool (*validate)(Lisp_Object data, errb_mode behaviour),
                           Lisp_Object (*instantiate)(Lisp_Object data));
void define_structure_type_keyword(Lisp_Object type, Lisp_Object keyword,
                                   bool (*validate)(Lisp_Object keyword, Lisp_Object value,
                                                    errb_mode behaviour));
