// What the last successful search found: positions for `match-beginning' and its kind.
#pragma once

#include "text/regexp.hpp"

// Positions of a buffer, or indices of a string. Register 0 is the whole match.
struct match_registers {
    match_span* spans; // on the heap
    int32_t count;
};

extern match_registers match_data_registers;
extern Lisp_Object last_searched_object; // a buffer; t: a string; nil: nothing was found yet

// The match was found in SEARCHED, where the text's offset 0 is ORIGIN.
void store_regexp_match(std::span<const match_span> groups, Lisp_Object searched, int origin);
void store_match_registers(buffer* b, int start, int length); // of a match without groups

// Around filters and sentinels, the process code sets the flag and restores the match data in the
// end: searches set it aside while the flag is set.
extern bool preserve_match_data_requested;
void restore_preserved_match_data();

void define_match_data_primitives();
