// Redisplay: brings the screen up to date with what has changed.
//
// A window has two sets of lines: those on the screen, and those that should be there. A pass
// generates the second set and draws the differences. Then the second set replaces the first.
#pragma once

#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "display/screen_line.hpp"

#include <string>
#include <string_view>

struct console_type_ops;

// ---- The driver (redisplay.cpp, redisplay_variables.cpp)

void run_redisplay(); // shows new warnings, then runs a pass
void redisplay_pass();
// These two return true when they stopped because of pending input.
bool refresh_device_display(device* d);
bool refresh_frame_display(frame* f, bool check_preemption);
void refresh_window_display(window* w, bool skip_selected); // also its child windows
void refresh_minibuffer_display(frame* f);

extern int redisplay_no_preempt_depth; // above 0: pending input does not stop redisplay
extern bool redisplay_is_running;      // for the profiler
extern bool cursor_in_echo_area, no_redraw_on_reenter, visible_bell;
extern Lisp_Object bar_cursor, window_system, initial_window_system;

Lisp_Object redraw_frame(Lisp_Object frame, Lisp_Object no_preempt); // clears the frame first
Lisp_Object redisplay_frame(Lisp_Object frame, Lisp_Object no_preempt);
Lisp_Object redraw_device(Lisp_Object device, Lisp_Object no_preempt);
Lisp_Object redisplay_device(Lisp_Object device, Lisp_Object no_preempt);

// Whether W is a minibuffer with a question, but not the minibuffer of the selected frame.
bool asks_for_other_frame(window* w);
// Whether W is a minibuffer without a question, and its device's selected frame uses another minibuffer.
bool is_inactive_minibuffer(window* w);
bool minibuffers_are_synchronized(buffer* b); // inactive minibuffers also show B's text
bool truncates_in_narrow_windows(Lisp_Object buffer);
bool echo_area_shows_text();
int cursor_position_in(window* w);  // in the text that W shows; -1: the cursor is elsewhere
int window_middle_pixel(window* w); // of its text area
// Return the line in the middle of W. If KIND is MOTION_LINES, first generate lines from START on.
int middle_line_index(window* w, line_kind kind, int start, int point); // -1: none
int middle_line_start(window* w, line_kind kind, int start, int point);

// ---- Generating lines (line_generation.cpp, modeline.cpp, regeneration.cpp)

// Fill LINE, whose edges are set, with the text from START on. Return where the next line starts.
// REST holds what did not fit on the previous line; on return, what did not fit on this one.
int generate_window_line(window* w, screen_line* line, int start, int start_column, line_rest* rest,
                         line_kind kind);
line_edges compute_window_margin_bounds(window* w, bool modeline);
int text_width_in_window_face(window* w, int face_index, std::string_view text);
int text_width_in_frame_face(frame* f, Lisp_Object face, std::string_view text);

void build_modeline_line(window* w, screen_line* line, line_kind kind);
int modeline_shadow_pixels(window* w); // thickness on each side; 0 on terminals
// Expand a mode-line format, for the title of a frame.
std::string format_title_string(window* w, Lisp_Object format, int face_index, line_kind kind);

void regenerate_window_lines(window* w, int start, int point, line_kind kind);
bool point_in_window_lines(window* w, int point, line_kind kind);
bool ensure_modeline_line(window* w, line_kind kind); // false: the window has no modeline
bool modeline_keeps_height(window* w);                // false: regenerate the text lines too
int motion_modeline_height(window* w);

// ---- Output (redisplay_output.cpp)

void draw_window_desired_lines(window* w);
void draw_modeline(window* w);
void redraw_line_range(window* w, screen_line* line, int start, int end); // in pixels
// Clear the area below LINES, but only from pixel row TOP to BOTTOM; -1 means no limit.
void clear_window_below_lines(window* w, screen_lines* lines, int top, int bottom);
// Move the cursor without generating lines. Return false if that is not possible.
bool move_cursor_in_window(window* w, int position);
screen_line* line_with_cursor(window* w); // on the screen; null when there is none
void redraw_frame_cursor(frame* f, bool flush);
// Store where the cursor is on the screen. Return false if no cursor is visible.
bool locate_frame_cursor(frame* f, int* x, int* baseline);
// Return the index of the block at PIXEL in LINE, or -1 if there is a gap. NEXT receives the end of
// the block or gap.
int locate_pixel_area(const screen_line& line, int pixel, int* next);

// ---- Measuring lines, on the screen or not (line_start_cache.cpp, vertical_motion.cpp)

void refresh_line_start_cache_range(window* w, int from, int to, bool from_desired_lines);
// Return the index of the line with POSITION in the window's cache of line starts. First extend the
// cache, if it lacks this line or the CONTEXT lines on each side of it. Return -1 if the window has
// no room for text.
int line_start_cache_index(window* w, int position, int context);
// These functions return what the window would show if it started at START.
bool line_start_cache_visible(window* w, int start, int position); // whether it shows POSITION
int vertical_motion_by_lines(window* w, int start);                // start of the last line
int window_end_from_cache(window* w, int start);                   // end of the last line
// Return the window start that puts the line with POINT at pixel row ROW of the frame.
int start_for_point_at_pixel(window* w, int point, int row);
// Return the window start that puts POSITION on line N of the window. A negative N counts from the
// bottom.
int line_start_cache_seek(window* w, int position, int n);
void clear_line_start_cache(window* w);
extern bool refilling_line_starts; // true while lines are generated only to be measured
// Return the start of the line COUNT lines below the one with POSITION. The buffer may end earlier:
// MOVED, if not null, receives the actual number of lines.
int line_start_after_motion(window* w, int position, int count, int* moved);

// ---- From pixels to text and back (pixel_location.cpp)

enum class location_code { modeline, text, outside, nothing, border, toolbar };
struct pixel_location {
    location_code code;
    int column, row;        // of the character
    int object_x, object_y; // within the glyph
    window* over;           // the window at the pixel, or null
    int position;           // 0 when there is none
    int closest_position;
    int modeline_position; // -1 when there is none
    Lisp_Object glyph, extent;
};
pixel_location locate_pixel_in_frame(frame* f, int x, int y);
void window_cell_to_pixel(window* w, int column, int row, int* x, int* y); // X and Y: relative to W
