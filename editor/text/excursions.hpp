// Saving point, the current buffer and the accessible region on the binding stack: unwind_to_depth
// brings them back.
#pragma once

#include "core/object.hpp"

struct buffer;

void push_saved_excursion();
void push_saved_restriction();
void narrow_buffer(buffer* b, int start, int end);
void widen_buffer(buffer* b, bool quiet = false); // quiet: redisplay need not know
Lisp_Object goto_char(Lisp_Object position, Lisp_Object buffer);

extern bool zquill_region_stays; // the running command leaves the region highlighted
