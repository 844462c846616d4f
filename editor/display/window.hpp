// Windows form a tree in each frame. The leaves show buffers; the other windows (combinations)
// divide their area among their children.
#pragma once

#include "core/errors.hpp"
#include "display/face.hpp"
#include "display/glyph.hpp"
#include "display/screen_line.hpp"

struct buffer;
struct frame;
struct window_scrollbar_record;

// Lines as they are on the screen, lines as they should be, and lines generated only to measure
// them. A window keeps separate positions for each kind.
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
    Lisp_Object shown_buffer; // nil if the window has children; t while it is being set up
    per_kind<Lisp_Object> start_marks, point_marks;
    Lisp_Object scrollbar_point_mark;
    int32_t hscroll_cols;
    Lisp_Object use_stamp;
    Lisp_Object seen_point_mark, seen_start_mark; // at the last redisplay
    int32_t seen_modify_tick, seen_face_tick;
    int32_t seen_text_end; // end of the buffer's text at that time
    ::face_cache* face_cache;
    ::glyph_cache* glyph_cache;
    screen_lines* lines[2]; // CURRENT_LINES and DESIRED_LINES
    uint32_t drawn_buffer;  // number of the buffer's record; 0: none
    window_scrollbar_record *vertical_scrollbar, *horizontal_scrollbar;
    Dynarr<line_start_cache_entry>* start_line_cache;
    int32_t line_cache_tick, line_cache_users;
    uint32_t line_cache_buffer; // number of the buffer's record
    int32_t line_cache_width, line_cache_hscroll;
    int32_t max_line_chars;
    // The number of characters from the start of the first line below the window to the end of the
    // buffer; -1: no line is below.
    per_kind<int32_t> end_pos;
    Lisp_Object dedicated_to;
    Lisp_Object end_trigger;
    int32_t last_line_end;
    cached_values<window_value> cached;
    struct {
        bool configuration_mark : 1, dead : 1, force_start : 1, start_at_bol : 1, regenerate : 1,
            redraw : 1, scrolled : 1;
    } flags;
    int32_t drawn_height, drawn_width; // sizes at the last redisplay
    bool drawn_truncated;
    float exact_height, exact_width; // pixels before rounding (window_size.cpp)
    static record_type_pair type;

    bool live() const { return !flags.dead; }
    bool is_minibuffer() const { return minibuffer_p != nil; }
    bool is_leaf() const { return first_hchild == nil && first_vchild == nil; }
};

extern int window_select_counter;
extern int window_min_height, window_min_width; // in lines and columns
extern int next_screen_context_lines;
extern bool scroll_on_clipped_lines; // a partly visible last line does not count as visible
extern Lisp_Object minibuffer_scroll_window;

inline screen_lines* window_lines_of_kind(window* w, line_kind kind)
{
    return kind == MOTION_LINES ? &motion_lines : w->lines[int(kind)];
}

inline bool is_window(Lisp_Object x)
{
    return is<window>(x);
}
// WINDOW nil means the selected window. Only window_argument() accepts a deleted window.
window* resolve_window_or_selected(Lisp_Object window);
window* window_argument(Lisp_Object window);
Lisp_Object selected_window(Lisp_Object device); // nil: of the selected device
Lisp_Object selected_window_or_nil();
bool is_selected_window(window* w); // of the selected frame

// ---- The tree (window.cpp, window_tree.cpp)

Lisp_Object allocate_window_record();
Lisp_Object select_window(Lisp_Object window);
Lisp_Object set_window_buffer(Lisp_Object window, Lisp_Object buffer);
Lisp_Object split_window(Lisp_Object window, Lisp_Object size, Lisp_Object horizontal);
Lisp_Object delete_window(Lisp_Object window, Lisp_Object force);
void make_window_caches(window* w);
void bury_window(window* w); // marks W as deleted; call after W was removed from the tree
void free_window_caches(window* w);
void release_window_buffer(window* w); // call before the window shows another buffer
int point_of(window* w);               // point of W's buffer if W is selected, else W's own point
int window_point_position(window* w);  // from its marker, limited to the accessible region
void mark_window_tree_deleted(window* w);  // with its later siblings and all descendants
void forget_deleted_last_window(frame* f); // replaces last_nonmini_win if it is deleted
void window_cached_spec_changed(Lisp_Object specifier, window* w, Lisp_Object old_value);
void window_modeline_spec_changed(Lisp_Object specifier, window* w, Lisp_Object old_value);
void reset_window_ticks(window* w);           // makes redisplay treat all its text as new
void mark_window_for_regeneration(window* w); // also marks its frame as changed

// Call FUNCTION for the leaves of FIRST and its later siblings, or for all leaves of F, until FUNCTION
// returns something other than 0. Return its last result.
int map_window_siblings(Lisp_Object first, int (*function)(window* w, void* data), void* data);
int map_frame_windows(frame* f, int (*function)(window* w, void* data), void* data);
template <class Function> void for_each_window(frame* f, Function function)
{
    map_frame_windows(
        f,
        [](window* w, void* data) {
            (*static_cast<Function*>(data))(w);
            return 0;
        },
        &function);
}

// ---- Sizes (window_size.cpp)

void set_window_pixel_size(Lisp_Object window, int size, bool nodelete, bool is_height);
inline void resize_window_height(Lisp_Object window, int height, bool nodelete)
{
    set_window_pixel_size(window, height, nodelete, true);
}
inline void resize_window_width(Lisp_Object window, int width, bool nodelete)
{
    set_window_pixel_size(window, width, nodelete, false);
}
void raise_window_minimums(); // sets window_min_height and window_min_width to at least 2
void change_window_size(window* w, int delta, bool is_width); // in lines or columns
void clamp_frame_size(frame* f, int* rows, int* columns);

// ---- Geometry, in pixels of the frame (window_geometry.cpp, window.cpp)

// Search WINDOW, its later siblings and their descendants. Return the deepest window that contains
// the pixel, or null.
window* window_at_pixel(int x, int y, Lisp_Object window);
enum class toolbar_position;
// Return the size that W's specifiers give the toolbar at that side, or 0 if they hide it.
int shown_toolbar_size(window* w, toolbar_position side);
int window_character_height(window* w); // of the default face
int window_character_width(window* w);
bool window_touches_top_edge(window* w);
bool window_touches_bottom_edge(window* w);
bool window_touches_left_edge(window* w);
bool window_touches_right_edge(window* w);
bool window_truncates_lines(window* w);
bool window_has_right_divider_p(window* w); // or a left one, if scrollbars are on the left
int window_vscrollbar_pixel_width(window* w);
int window_edge_specifier_width(window* w); // not a width, but the horizontal scrollbar's height
int window_hscrollbar_offset(window* w);
int window_top_edge_reserve_height(window* w);    // pixels above the text
int window_bottom_edge_reserve_height(window* w); // pixels below the text, with the modeline
int window_modeline_pixel_height(window* w);
// Return the width of the scrollbar or divider beside the text. With DIVIDER_ONLY, return the width
// of the divider beside the modeline.
int window_side_gutter_width(window* w, bool divider_only);
int window_left_edge_reserve_width(window* w, bool divider_only);
int window_right_edge_reserve_width(window* w, bool divider_only);
int window_left_margin_pixel_width(window* w);
int window_right_margin_pixel_width(window* w);
int window_lines_from_pixels(window* w, int height, bool include_gutters);
int window_pixels_from_lines(window* w, int lines, bool include_gutters);
int window_line_count(window* w, bool include_gutters);
int window_text_width_from_pixels(window* w, int width, bool include_margins);
int window_pixels_from_text_width(window* w, int columns, bool include_margins);
int window_text_width(window* w, bool include_margins); // in columns
int window_displayed_lines(window* w);

// ---- Scrolling (window_scrolling.cpp)

void note_scrolled_point(window* w, int old_point); // may set `point-before-scroll' to OLD_POINT
// COUNT is a raw prefix argument. DIRECTION is 1 towards the end of the buffer, or -1.
void scroll_window_lines(Lisp_Object window, Lisp_Object count, int direction, errb_mode errb);
Lisp_Object window_start(Lisp_Object window);
Lisp_Object set_window_start(Lisp_Object window, Lisp_Object position, Lisp_Object noforce);
Lisp_Object window_point(Lisp_Object window);
Lisp_Object set_window_point(Lisp_Object window, Lisp_Object position);
Lisp_Object set_window_hscroll(Lisp_Object window, Lisp_Object columns);
bool position_visible_in_window(window* w, int position);
Lisp_Object recenter(Lisp_Object line, Lisp_Object window);
Lisp_Object move_to_window_line(Lisp_Object line, Lisp_Object window);

// ---- Configurations (window_configuration.cpp)

Lisp_Object current_window_configuration(Lisp_Object frame);
Lisp_Object set_window_configuration(Lisp_Object configuration);
Lisp_Object restore_configuration_unwind(Lisp_Object configuration); // also frees CONFIGURATION

// ---- Traversal (window_walk.cpp)

Lisp_Object next_window(Lisp_Object window, Lisp_Object minibuffer, Lisp_Object all_frames,
                        Lisp_Object device);
Lisp_Object previous_window(Lisp_Object window, Lisp_Object minibuffer, Lisp_Object all_frames,
                            Lisp_Object device);
enum class window_walk_op {
    walk_get_buffer_window = 1,
    walk_get_lru,
    walk_delete_other,
    walk_delete_buffer_windows,
    walk_get_largest,
    walk_replace_buffer,
};
Lisp_Object for_each_window_op(window_walk_op operation, Lisp_Object object, bool minibuffers,
                               Lisp_Object frames, bool dedicated_too, Lisp_Object device);
