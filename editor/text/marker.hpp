// Markers: positions that move with the text around them.
#pragma once

#include "core/object.hpp"

inline bool is_marker(Lisp_Object x)
{
    return is<marker>(x);
}
// Makes M point to POSITION, an integer, a marker or nil. With CLAMP, the position is moved into the accessible region.
Lisp_Object place_marker(Lisp_Object m, Lisp_Object position, Lisp_Object buffer, bool clamp);
void unlink_marker(marker* m);
int marker_char_pos(const marker* m); // signals an error if M points nowhere
// The value of an integer or the position of a marker; signals a continuable error for anything else.
int integer_or_position(Lisp_Object x);
void marker_set_char_pos(marker* m, int position);

Lisp_Object marker_position(Lisp_Object m);
Lisp_Object set_marker(Lisp_Object m, Lisp_Object position, Lisp_Object buffer);
Lisp_Object set_marker_insertion_type(Lisp_Object m, Lisp_Object type);
Lisp_Object copy_marker(Lisp_Object marker_or_integer, Lisp_Object insertion_type);
Lisp_Object copy_marker_transient(Lisp_Object marker_or_integer, Lisp_Object insertion_type);

void setup_buffer_markers(buffer* b);
void release_buffer_markers(buffer* b);
