// No string has extents yet, so none are copied or moved (string_extents.hpp).

#include "text/string_extents.hpp"

bool is_extent_info(Lisp_Object)
{
    return false;
}
void forget_extent_stack(Lisp_Object) {}
void copy_substring_extents(Lisp_Object, Lisp_Object, int, int, int) {}
void adjust_string_extents(Lisp_Object, int, int, int) {}
void add_buffer_extents_to_string(Lisp_Object, buffer*, int, int) {}
void add_string_extents_to_buffer(Lisp_Object, buffer*, int, int, int) {}
