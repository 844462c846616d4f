// Searching, for other modules.
#pragma once

#include "core/object.hpp"

struct buffer;

// (string-match REGEXP STRING &optional START BUFFER)
Lisp_Object string_match(Lisp_Object regexp, Lisp_Object string, Lisp_Object start,
                         Lisp_Object buffer);
