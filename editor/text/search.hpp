// Search functions for other modules.
#pragma once

#include "core/errors.hpp"

struct buffer;

Lisp_Object string_match(Lisp_Object regexp, Lisp_Object string, Lisp_Object start,
                         Lisp_Object buffer);

// These do not change the match data. They return the start of the first match; a negative number if there is
// none, or if BEHAVIOUR suppresses the error for an invalid pattern.
//
// If TEXT is null, STRING is searched. LENGTH -1 means up to the end.
int match_regexp_in_text(Lisp_Object regexp, const char* text, Lisp_Object string, int offset,
                         int length, bool fold_case, errb_mode behaviour, bool no_quit);
int regexp_match_lisp_string(Lisp_Object regexp, Lisp_Object string);
