// Lisp variables that only redisplay reads.
#pragma once

#include "core/object.hpp"

extern int redisplay_cache_adjustment, pixel_vertical_clip_threshold,
    pixel_horizontal_clip_threshold, scroll_step, display_warning_tick;
extern bool inhibit_warning_display, column_number_start_at_one;
extern Lisp_Object global_mode_string, overlay_arrow_position, overlay_arrow_string;

void notice_moved_overlay_arrow();
