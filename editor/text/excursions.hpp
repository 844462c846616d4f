// Point, the accessible region and the highlighted region.
#pragma once

#include "core/object.hpp"

struct buffer;

// Unwinding the binding stack restores what these save.
void push_saved_excursion();   // the current buffer, its point and its mark
void push_saved_restriction(); // the accessible region of the current buffer
void narrow_buffer(buffer* b, int start, int end);
void widen_buffer(buffer* b, bool quiet = false); // quiet: without notifying redisplay
Lisp_Object goto_char(Lisp_Object position, Lisp_Object buffer);
bool pos_at_line_start(const buffer* b, int position);
extern bool signal_error_on_buffer_boundary; // when motion or scrolling reaches a boundary

// ---- The highlighted region (point.cpp)

extern bool zquill_regions;
extern bool zquill_region_active_p;
extern bool zquill_region_stays;       // the running command keeps the region highlighted
extern bool atomic_extent_goto_char_p; // set by goto_char

void region_update_if_active();
void region_deactivate_if_active();
Lisp_Object region_buffer_if_active();
