// The result of the last successful search, for `match-beginning' and similar functions.
#pragma once

#include "text/regexp.hpp"

// Buffer positions or string indices. Register 0 is the whole match.
struct match_registers {
    match_span* spans;
    int32_t count;
};

extern match_registers match_data_registers;
extern Lisp_Object last_searched_object; // a buffer; t: a string; nil: nothing was found yet

// ORIGIN is added to the positions in GROUPS. SEARCHED is a buffer, or t for a string.
void store_regexp_match(std::span<const match_span> groups, Lisp_Object searched, int origin);
void store_match_registers(buffer* b, int start, int length); // for a match without groups

// For filters, sentinels and timeouts, which may run while other code uses the match data.
void keep_match_data_until_unwound();

void define_match_data_primitives();
