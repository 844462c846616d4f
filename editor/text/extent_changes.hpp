// Functions that the text operations call, so that extents move with the text.
#pragma once

#include "core/object.hpp"

struct buffer;

void setup_buffer_extent_info(buffer* b);
void free_buffer_extents(buffer* b);

// Signals an error if an extent forbids changing [FROM, TO]. INHIBIT may list `read-only' values to ignore.
void verify_extent_modifiable(Lisp_Object object, int from, int to, Lisp_Object inhibit);

// Call this when the text between the memory indices FROM and TO moves by AMOUNT.
void shift_extent_indices(Lisp_Object object, int from, int to, int amount);
// Call this after LENGTH characters were inserted at POSITION.
void stretch_extents_for_insertion(Lisp_Object object, int position, int length);
// To delete [FROM, TO), call these two functions in this order, and then add the deleted text to the gap.
void prepare_extents_for_deletion(Lisp_Object object, int from, int to);
void settle_extents_after_deletion(Lisp_Object object, int from, int to, int gap_size);
