// Converts position arguments, which are integers or markers, to checked positions.
#pragma once

#include "core/object.hpp"

struct buffer;

enum position_flag {
    position_whole_text = 0x1,   // the whole text instead of the accessible region
    position_nil_is_bound = 0x2, // nil as FROM means the lower limit, and as TO the upper one
    position_no_swap = 0x4,      // signal an error if start > end
    position_clamp = 0x8,        // move positions that are outside to the nearest limit
    position_outside_is_minus_1 = 0x10,
    position_negative_from_end = 0x20 // negative indices of a string count from its end
};

int buffer_pos_from_arg(buffer* b, Lisp_Object position, int flags);
void buffer_range_from_args(buffer* b, Lisp_Object from, Lisp_Object to, int* start, int* end,
                            int flags);
int string_pos_from_arg(Lisp_Object string, Lisp_Object position, int flags);
void string_range_from_args(Lisp_Object string, Lisp_Object from, Lisp_Object to, int* start,
                            int* end, int flags);

// These accept a buffer or a string.
int text_pos_from_arg(Lisp_Object object, Lisp_Object position, int flags);
void text_range_from_args(Lisp_Object object, Lisp_Object from, Lisp_Object to, int* start,
                          int* end, int flags);
int text_start(Lisp_Object object); // of the accessible region
int text_end(Lisp_Object object);
int text_absolute_end(Lisp_Object object);
