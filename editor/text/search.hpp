// Searching, for other modules.
#pragma once

#include "core/errors.hpp"

struct buffer;

// (string-match REGEXP STRING &optional START BUFFER)
Lisp_Object string_match(Lisp_Object regexp, Lisp_Object string, Lisp_Object start,
                         Lisp_Object buffer);

// These leave the match data alone. The result is where the first match begins; it is negative when
// there is none, or when BEHAVIOUR let a bad pattern pass.
//
// TEXT is native, or null to search STRING; LENGTH -1 means up to its end.
int match_regexp_in_text(Lisp_Object regexp, const char* text, Lisp_Object string, int offset,
                         int length, bool fold_case, errb_mode behaviour, bool no_quit);
int regexp_match_lisp_string(Lisp_Object regexp, Lisp_Object string);
