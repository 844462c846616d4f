// Saving point, the current buffer and the accessible region on the binding stack: unwind_to_depth
// brings them back.
#pragma once

struct buffer;

void push_saved_excursion();
void push_saved_restriction();
void narrow_buffer(buffer* b, int start, int end);
void widen_buffer(buffer* b);
