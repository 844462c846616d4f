// Nothing has extents yet, so none forbids a change or has to move with its text
// (extent_changes.hpp).

#include "text/extent_changes.hpp"

#include "text/buffer.hpp"

void setup_buffer_extent_info(buffer* b)
{
    b->extent_info = nil;
}
void free_buffer_extents(buffer*) {}

void verify_extent_modifiable(Lisp_Object, int, int, Lisp_Object) {}
void shift_extent_indices(Lisp_Object, int, int, int) {}
void stretch_extents_for_insertion(Lisp_Object, int, int) {}
void prepare_extents_for_deletion(Lisp_Object, int, int) {}
void settle_extents_after_deletion(Lisp_Object, int, int, int, int) {}
