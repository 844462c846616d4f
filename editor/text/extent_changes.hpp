// What the text operations tell the extents of a buffer, so that these stay with their text.
#pragma once

#include "core/object.hpp"

struct buffer;

void setup_buffer_extent_info(buffer* b);
void free_buffer_extents(buffer* b);

// An error when an extent forbids to change [FROM, TO]; INHIBIT may list `read-only' values to
// ignore.
void verify_extent_modifiable(Lisp_Object object, int from, int to, Lisp_Object inhibit);

// The text between two memory indices moves by AMOUNT.
void shift_extent_indices(Lisp_Object object, int from, int to, int amount);
// LENGTH characters have been inserted at POSITION.
void stretch_extents_for_insertion(Lisp_Object object, int position, int length);
// [FROM, TO) will be deleted: first while the text is there, then with the gap at FROM.
void prepare_extents_for_deletion(Lisp_Object object, int from, int to);
void settle_extents_after_deletion(Lisp_Object object, int from, int to, int gap_size);
