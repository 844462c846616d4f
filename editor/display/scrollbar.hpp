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

// Without MIRROR, that of the window.
void refresh_window_scrollbars(window* w, window_shadow* mirror, bool active);
void release_mirror_scrollbars(window_shadow* mirror); // for other windows of its frame
void setup_frame_scrollbar_state(frame* f);            // of a new frame
void release_frame_scrollbar_pools(frame* f);          // before it is deleted
// What the Lisp library does about the scrollbars of a new device, and of the first one on a window
// system.
void init_device_scrollbars(device* d);
void init_global_scrollbars(device* d);
