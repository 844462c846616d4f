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

// The process code sets this flag before a filter or sentinel runs, and restores the match data after it.
// While the flag is set, a search saves the match data first.
extern bool preserve_match_data_requested;
void restore_preserved_match_data();

void define_match_data_primitives();
