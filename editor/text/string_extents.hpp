// Extents of strings, for code that copies, changes and collects strings.
#pragma once

#include "core/object.hpp"

struct buffer;

// Whether X is an extent_info record. Strings with extents have one at the head of their property list.
bool is_extent_info(Lisp_Object x);
void forget_extent_stack(Lisp_Object extent_info_or_other);
// Copies the extents between START and START + LENGTH in SOURCE to OFFSET in TARGET.
void copy_substring_extents(Lisp_Object target, Lisp_Object source, int offset, int start,
                            int length);
void adjust_string_extents(Lisp_Object string, int position, int new_size, int delta);

// After text was copied between a buffer and a string, these copy its duplicable extents. They may run Lisp: an
// extent can have a function that decides whether it is copied.
void add_buffer_extents_to_string(Lisp_Object string, buffer* b, int start, int length);
void add_string_extents_to_buffer(Lisp_Object string, buffer* b, int position, int length,
                                  int offset);
