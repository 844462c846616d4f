#pragma once

#include "display/window.hpp"

struct window_scrollbar_record {
    window_scrollbar_record* next; // in a frame's list of free records
    bool active;
    void* data; // private to the console type
};

// New values for a scrollbar; -1 keeps the old value.
struct wlib_scrollbar_values {
    int32_t line_increment, page_increment, minimum, maximum, slider_size, slider_position;
    int32_t width, height, x, y;
};

void refresh_window_scrollbars(window* w, bool active);
void release_window_scrollbars(window* w);    // makes them available to other windows of the frame
void setup_frame_scrollbar_state(frame* f);   // call for a new frame
void release_frame_scrollbar_pools(frame* f); // call before the frame is deleted
// These call the Lisp library to set up scrollbars.
void init_global_scrollbars(device* d); // for the first device on a window system
void init_device_scrollbars(device* d); // for each new device
