#pragma once

#include "display/window.hpp"

struct window_scrollbar_record {
    window_scrollbar_record* next; // in a frame's list of those to use again
    window_shadow* mirror;
    bool active;
    void* data; // the console type's own
};

// -1 leaves a value as it is.
struct wlib_scrollbar_values {
    int32_t line_increment, page_increment, minimum, maximum, slider_size, slider_position;
    int32_t width, height, x, y;
};

void update_window_scrollbars(window* w, window_shadow* mirror, bool active);
void release_window_mirror_scrollbars(window_shadow* mirror);
void free_frame_scrollbars(frame* f);
