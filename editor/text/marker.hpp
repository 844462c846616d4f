// A position that moves with the text around it.
#pragma once

#include "core/object.hpp"

struct buffer;

struct marker {
    record_head head;
    low_ptr<marker> next, previous; // in the buffer's chain
    low_ptr<buffer> owner;          // null: points nowhere
    int32_t memory_index;
    int32_t insertion_type; // 1: text inserted here goes before the marker
    static record_type_pair type;
};

inline bool is_marker(Lisp_Object x) { return is<marker>(x); }
int marker_position(Lisp_Object m); // an error when it points nowhere
Lisp_Object set_marker(Lisp_Object m, Lisp_Object position, Lisp_Object buffer);
Lisp_Object copy_marker(Lisp_Object marker_or_integer, Lisp_Object insertion_type);
