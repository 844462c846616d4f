// Extents of strings, for the code that copies, cuts and collects strings.
#pragma once

#include "core/object.hpp"

struct buffer;

bool is_extent_info(Lisp_Object x); // the record that may head a string's property slot
void forget_extent_stack(Lisp_Object extent_info_or_other);
// The extents of SOURCE between START and START + LENGTH, at OFFSET of TARGET.
void copy_substring_extents(Lisp_Object target, Lisp_Object source, int offset, int start,
                            int length);
void adjust_string_extents(Lisp_Object string, int position, int new_size, int delta);

// Extents that may travel go along when text is copied out of a buffer or inserted into one. Each
// may have a function that decides it, so Lisp can run here.
void add_buffer_extents_to_string(Lisp_Object string, buffer* b, int start, int length);
void add_string_extents_to_buffer(Lisp_Object string, buffer* b, int position, int length,
                                  int offset);
