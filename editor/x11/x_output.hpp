// Draws on X displays. Drawing waits for the server only for new colours and images.
//
// Everything is drawn in the frame's text window, and positions are pixels in it.
#pragma once

#include "display/window.hpp"

#include "x11/x_records.hpp"

#include <string_view>

// ---- Graphics contexts (x_output.cpp)

// The values for a graphics context. For nil, the server's default is used.
struct x_gc_request {
    Lisp_Object font = nil;
    Lisp_Object foreground = nil, background = nil; // colours, or the server's numbers for them
    Lisp_Object background_pixmap = nil;            // an image to fill with
};
// Return a context from a cache. Don't store it: the cache may free it. If you set its clip
// rectangles, remove them after drawing, because other callers get the same context.
GC x_get_gc(const device* d, const x_gc_request& request);
unsigned long x_pixel_of_color(Lisp_Object color);

// INSTANCE is the value of a face's `background-pixmap'. Return null if it is not a picture.
const image_instance* x_background_pixmap(Lisp_Object instance);

// ---- Text (x_output.cpp)

// The area of the text cursor on a line. Width 0: the cursor is not there.
struct x_cursor_area {
    int start = 0, width = 0, height = 0;
};

class x_string;
struct x_text {
    x_string& string;
    int x, width;       // the area where it is visible
    int face_index;     // in the window's face cache
    int offset = 0;     // pixels cut off at its left side
    int clip_start = 0; // nothing is drawn to the left of this pixel
    bool under_cursor = false;
};
// Prepare CHARACTERS in a face of W. The result is valid until the next call.
x_string& x_string_in_face(const window* w, int face_index, std::string_view characters);
void x_draw_text(window* w, const screen_line& line, const x_text& text,
                 const x_cursor_area& cursor = {});
void x_draw_display_block(window* w, screen_line* line, int block, int first, int end,
                          int start_pixel, int cursor_start, int cursor_width, int cursor_height);
int x_measure_text(face_cache_element* face, const unsigned char* characters, int count);

struct x_cursor_look {
    int bar;    // pixels; 0: a block
    bool focus; // the frame has the keyboard focus
};
x_cursor_look x_look_of_cursor(const window* w);
bool x_shows_text_cursor(window* w);
// Draw the cursor itself: a bar, a block, or the outline of a block.
void x_draw_text_cursor(window* w, int x, int y, int width, int height);
void define_x_output_symbols();

// ---- Pictures, lines, bevels (x_pixmap_output.cpp)

// The part of an image to draw. It starts at (source_x, source_y), and is drawn at (x, y).
struct x_image_part {
    int source_x, source_y, width, height, x, y;
};
// Draw through the image's mask, if it has one. FOREGROUND and BACKGROUND are used only for bitmaps.
void x_draw_image(frame* f, const image_instance* image, const x_image_part& part,
                  unsigned long foreground, unsigned long background);
void x_draw_image_cell(window* w, const screen_line& line, const image_instance* image,
                       const screen_cell& cell, int clip_start, const x_cursor_area& cursor);
void x_draw_line_cell(window* w, const screen_line& line, const screen_cell& cell);
void x_draw_vertical_divider(window* w, bool clear);
void x_draw_modeline_bevel(window* w, const screen_line& line);

// Draw the edges of a raised area. Exchange TOP and BOTTOM to draw a sunken one.
void x_draw_bevel(frame* f, int x, int y, int width, int height, GC top, GC bottom, int thickness);
// If TOP equals BACKGROUND, make TOP 20% brighter. If BOTTOM equals BACKGROUND, make BOTTOM 40%
// darker. If both still equal BACKGROUND, because it is black, set TOP to FALLBACK.
void x_bevel_shadow_colors(frame* f, unsigned long* top, unsigned long* bottom,
                           unsigned long background, unsigned long fallback);

// ---- Clearing and repairing (x_clearing.cpp)

constexpr int x_divider_pixels = 7, x_eol_cursor_pixels = 5;

void x_fill_background(window* w, int face_index, int x, int y, int width, int height);
void x_clear_rectangle(Lisp_Object window_or_frame, int face_index, int x, int y, int width,
                       int height);
void x_repair_area(frame* f, int x, int y, int width, int height); // redraws what the server lost
