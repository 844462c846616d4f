// Redisplay: brings the screen up to date with what has changed.
#pragma once

#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "display/screen_line.hpp"

struct extent_span_view;

// ---- The driver (redisplay.cpp)

void run_redisplay();
void redisplay_pass(bool pre_idle);
extern int redisplay_no_preempt_depth; // an explicit request: it never yields to pending input
void redraw_exposed_area(frame* f, int x, int y, int width, int height);
Lisp_Object redraw_frame(Lisp_Object frame, Lisp_Object no_preempt);
void display_variable_changed_everywhere();

// ---- Generating lines (line_generation.cpp, modeline.cpp, regeneration.cpp)

// Fills LINE with the text from START on; returns where the next line starts.
int generate_display_line(window* w, screen_line* line, bool bounds, int start, int start_column,
                          Dynarr<struct pending_item>** carried, line_kind kind);
void generate_modeline(window* w, line_kind kind);
int regenerate_window(window* w, int start, int point, line_kind kind);
Lisp_Object format_title(frame* f, Lisp_Object format); // generate_formatted_text
int text_pixel_width(window* w, int face_index, const unsigned char* text, int count);

// ---- Output (redisplay_output.cpp)

void draw_window_desired_lines(window* w);
void output_line(window* w, int line, bool force_start, bool force_end);
void redraw_frame_cursor(frame* f, bool run_begin_end);

// ---- Measuring (line_start_cache.cpp, pixel_location.cpp)

int line_start_before(window* w, int position); // start of the display line with POSITION
int start_with_point_at_height(window* w, int position,
                               int pixels); // window start that shows it there
int start_with_point_at_line(window* w, int position, int line);
// The entry with POSITION in the window's cache of line starts, with CONTEXT entries on both sides
// where there are such lines; -1: none.
int line_start_cache_index(window* w, int position, int context);
// Where the line COUNT lines below that with POSITION starts; MOVED may be null.
int line_start_after_motion(window* w, int position, int count, int* moved);

enum class location_code { modeline, text, outside, nothing, border, toolbar };
location_code locate_pixel_in_frame(frame* f, int x, int y, int* column, int* row, int* object_x,
                                    int* object_y, window** over, int* position,
                                    int* closest_position, int* modeline_position,
                                    Lisp_Object* glyph, Lisp_Object* extent);
