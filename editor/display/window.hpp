// Windows: the leaves of a frame's tree show buffers, the others divide their area among their
// children.
#pragma once

#include "display/face.hpp"
#include "display/glyph.hpp"
#include "display/screen_line.hpp"

struct buffer;
struct frame;
struct window_scrollbar_record;

// Lines as they are on the screen, as they should be, and lines that are generated only to be
// measured. Positions and ticks are kept for each.
enum class line_kind { CURRENT_LINES, DESIRED_LINES, MOTION_LINES };
using enum line_kind;

template <class T> struct per_kind {
    T values[3];
    T& operator[](line_kind kind) { return values[int(kind)]; }
};

struct line_start_cache_entry {
    int32_t start, end; // positions of the line's first and last character
    int32_t height;
};

struct window : lcrecord_head {
    Lisp_Object owner_frame;
    Lisp_Object minibuffer_p;
    Lisp_Object next_sibling, prev_sibling;
    Lisp_Object first_hchild, first_vchild; // at most one is not nil
    Lisp_Object parent_win;
    int32_t left_px, top_px, height_px, width_px;
    Lisp_Object shown_buffer; // nil in a combination; t while the window is being set up
    per_kind<Lisp_Object> start_marks, point_marks;
    Lisp_Object scrollbar_point_mark;
    int32_t hscroll_cols;
    Lisp_Object use_stamp;
    per_kind<Lisp_Object> seen_modify_tick;
    per_kind<Lisp_Object> seen_point_marks, seen_start_marks; // as of the last complete redisplay
    per_kind<Lisp_Object> seen_face_tick;
    ::face_cache* face_cache;
    ::glyph_cache* glyph_cache;
    Dynarr<line_start_cache_entry>* start_line_cache;
    int32_t line_cache_tick, line_cache_users;
    Lisp_Object seen_extra_tick;
    int32_t max_line_chars;
    per_kind<int32_t> cursor_rune_index, cursor_line_index; // -1: none
    per_kind<int32_t> end_pos; // characters behind the last line shown; -1: not computed
    Lisp_Object dedicated_to;
    Lisp_Object end_trigger;
    int32_t last_line_end;
    cached_values<window_value> cached;
    struct {
        bool configuration_mark : 1, dead : 1, force_start : 1, start_set : 1, start_at_bol : 1,
            regenerate : 1, redraw : 1;
    } flags;
    static record_type_pair type;

    bool live() const { return !flags.dead; }
    bool is_minibuffer() const { return minibuffer_p != nil; }
    bool is_leaf() const { return first_hchild == nil && first_vchild == nil; }
};

// The mirror of a window that holds its display lines. A frame keeps a tree of them like that of
// its windows.
struct window_shadow {
    ::frame* frame;
    window_shadow *next, *hchild, *vchild;
    screen_lines *current_lines, *desired_lines;
    buffer* last_buffer;
    window_scrollbar_record *vertical_scrollbar, *horizontal_scrollbar;
};

extern Lisp_Object minibuffer_window_global; // where input is read and messages appear
extern int window_select_counter;

Lisp_Object new_window();
window* resolve_window_arg(Lisp_Object window); // nil: the selected one
Lisp_Object selected_window();
Lisp_Object frame_selected_window(Lisp_Object frame);
Lisp_Object select_window(Lisp_Object window);
Lisp_Object set_window_buffer(Lisp_Object window, Lisp_Object buffer);
Lisp_Object delete_window(Lisp_Object window);
void delete_all_windows_of_frame(frame* f);
window* window_at_pixel(frame* f, int x, int y);
window* last_nonminibuf_window_of(frame* f);
void mark_window_for_regeneration(window* w);
void window_cached_spec_changed(Lisp_Object specifier, window* w, Lisp_Object old_value);
void set_window_pixel_height(window* w, int height, bool nodelete);
void set_window_pixel_width(window* w, int width, bool nodelete);
void move_cursor_in_window(window* w, int new_point, bool no_output);

// The mirror
void update_frame_shadow(frame* f);
window_shadow* shadow_of(window* w);
screen_lines* window_lines_of_kind(window* w, line_kind kind);
buffer* shadow_last_buffer(window* w);
void free_shadow_screen_lines(window_shadow* shadow);
void free_shadow_tree(window_shadow* shadow);

// Geometry, in pixels of the frame (display/window_geometry.cpp)
int window_text_left(window* w);
int window_text_right(window* w);
int window_text_top(window* w);
int window_text_bottom(window* w);
int window_left_margin_width(window* w);
int window_right_margin_width(window* w);
int window_modeline_height(window* w);
int window_top_gutter(window* w);
int window_bottom_gutter(window* w);
int window_vertical_divider_width(window* w);
int window_vscrollbar_pixel_width(window* w);
int window_hscrollbar_pixel_height(window* w);
int window_char_width(window* w, bool include_margins);
int window_char_height(window* w, bool include_gutters);
int window_displayed_lines(window* w);
bool window_truncates_lines(window* w);
bool window_is_leftmost(window* w);
bool window_is_rightmost(window* w);
bool window_is_highest(window* w);
bool window_is_lowest(window* w);
bool window_needs_vertical_divider(window* w);

// Traversal
Lisp_Object next_window(Lisp_Object window, Lisp_Object minibuffer, Lisp_Object all_frames,
                        Lisp_Object console);
int for_each_window(frame* f, int (*function)(window* w, void* data),
                    void* data); // until it is not 0
enum class window_walk_op {
    get_buffer_window = 1,
    get_lru,
    delete_other,
    delete_buffer_windows,
    get_largest,
    replace_buffer,
};
Lisp_Object window_walk(window_walk_op operation, Lisp_Object object, bool minibuffer,
                        Lisp_Object frames, bool dedicated, Lisp_Object console);
