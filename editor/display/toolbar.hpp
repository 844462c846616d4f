// Toolbars at the four sides of a frame.
#pragma once

#include "core/object.hpp"

struct device;
struct frame;
struct window;

enum class toolbar_position { top, bottom, left, right };

struct toolbar_button : lcrecord_head {
    Lisp_Object next;
    Lisp_Object frame;
    // A blank (a space between buttons) has no glyphs and uses these fields for other values: up_glyph is t if the
    // blank is raised, disabled_glyph is t if it is flat, and down_glyph is its size in pixels, or nil.
    Lisp_Object up_glyph, down_glyph, disabled_glyph;
    Lisp_Object cap_up_glyph, cap_down_glyph, cap_disabled_glyph;
    Lisp_Object callback, enabled_p, help_string;
    bool enabled, down, pushright, blank;
    int32_t x, y, width, height; // -1 until the button is drawn
    bool dirty;
    static record_type_pair type;
};

struct toolbar_data : lcrecord_head {
    Lisp_Object last_window, last_buffer; // the ones the buttons were made for
    Lisp_Object buttons;
    bool captioned;
    static record_type_pair type;
};

struct toolbar_rectangle {
    int x, y, width, height; // in pixels of the frame
    bool vertical;
};
// WITH_BORDER: leave one pixel free for a border.
toolbar_rectangle frame_toolbar_rectangle(frame* f, toolbar_position position, bool with_border);
Lisp_Object toolbar_button_at_pixel(frame* f, int x, int y);          // nil when there is none
Lisp_Object toolbar_button_glyph(window* w, const toolbar_button* b); // for its current state
void refresh_frame_toolbars(frame* f, bool initial);
void output_frame_toolbars(frame* f);
void redraw_toolbar_buttons_with_glyph(frame* f, Lisp_Object glyph);
void setup_frame_toolbar_state(frame* f);   // call for a new frame
void release_frame_toolbar_state(frame* f); // call before the frame is deleted
// These call the Lisp library to set up toolbars.
void init_global_toolbars(device* d); // for the first device on a window system
void init_device_toolbars(device* d); // for each new device
