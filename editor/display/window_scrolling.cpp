// The start, the end and point of windows, and scrolling.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"
#include "text/letters.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>

int next_screen_context_lines;
bool scroll_on_clipped_lines;
Lisp_Object minibuffer_scroll_window;
static Lisp_Object other_window_scroll_buffer;

static constinit struct {
    symbol_global display_buffer{"display-buffer"}, visible{"visible"};
} symbols;

// ---- Positions

static buffer* buffer_of(window* w)
{
    if (!is<buffer>(w->shown_buffer))
        signal_wrong_type(predicates.bufferp, w->shown_buffer);
    return as<buffer>(w->shown_buffer);
}

static int start_position(window* w)
{
    return marker_char_pos(as<marker>(w->start_marks[CURRENT_LINES]));
}

static bool is_accessible(const buffer* b, int position)
{
    return b->begv_char <= position && position <= b->zv_char;
}

static void move_point(window* w, int position)
{
    buffer* b = buffer_of(w);
    position = std::clamp(position, b->begv_char, b->zv_char);
    if (is_selected_window(w))
        move_buffer_point(b, position);
    else
        set_marker(w->point_marks[CURRENT_LINES], box_int(position), w->shown_buffer);
}

// Move point to START. If START is between the bytes of a letter, move point after the letter,
// because typing would break it.
static void move_point_to_line(window* w, int start)
{
    const buffer* b = buffer_of(w);
    start = std::clamp(start, b->begv_char, b->zv_char);
    move_point(w, letter_beginning(b, start) == start ? start : letter_end(b, start));
}

void note_scrolled_point(window* w, int old_point)
{
    Lisp_Object& before = buffer_of(w)->point_before_scroll;
    if (before == nil && point_of(w) != old_point)
        before = box_int(old_point);
}

// Set the start of the window. Redisplay keeps it even if point is not visible then.
static void start_window_at(window* w, int position)
{
    place_marker(w->start_marks[CURRENT_LINES], box_int(position), w->shown_buffer, true);
    w->flags.force_start = true;
    w->flags.start_at_bol = pos_at_line_start(buffer_of(w), start_position(w));
    mark_window_for_regeneration(w);
}

// (window-point &optional WINDOW)
// Return the position of point in WINDOW, by default the selected one.
Lisp_Object window_point(Lisp_Object window)
{
    ::window* w = resolve_window_or_selected(window);
    Lisp_Object device_frame = device_of(frame_of(w))->selected_frame;
    if (w->shown_buffer == buffer_to_lisp(current_buffer_record) && device_frame != nil &&
        as<frame>(device_frame)->selected_win == to_lisp(w))
        return box_int(current_buffer_record->point_char);
    return marker_position(w->point_marks[CURRENT_LINES]);
}

// (window-start &optional WINDOW)
// Return the position of the first character that WINDOW, by default the selected one, shows.
Lisp_Object window_start(Lisp_Object window)
{
    return marker_position(resolve_window_or_selected(window)->start_marks[CURRENT_LINES]);
}

// (window-end &optional WINDOW GUARANTEE)
// Return the position after the last character that WINDOW, by default the selected one, shows.
// If GUARANTEE is non-nil, compute the position from the present text. Otherwise, return
// the position that the last redisplay found, which may be out of date.
static Lisp_Object window_end(Lisp_Object window, Lisp_Object guarantee)
{
    ::window* w = resolve_window_or_selected(window);
    const buffer* b = buffer_of(w);
    if (guarantee != nil)
        return box_int(window_end_from_cache(w, start_position(w)));
    return box_int(std::min(b->text->end_char - w->end_pos[CURRENT_LINES], b->zv_char));
}

// (set-window-point WINDOW POS)
// Move point in WINDOW to POS.
// Return POS.
Lisp_Object set_window_point(Lisp_Object window, Lisp_Object position)
{
    ::window* w = resolve_window_or_selected(window);
    int place = integer_or_position(position);
    move_point(w, place);
    mark_changed_everywhere(change_kind::point);
    return box_int(place);
}

// (set-window-start WINDOW POS &optional NOFORCE)
// Make the text in WINDOW start at POS.
// Return POS. With NOFORCE non-nil, redisplay chooses another start if point
// would not be visible.
Lisp_Object set_window_start(Lisp_Object window, Lisp_Object position, Lisp_Object noforce)
{
    ::window* w = resolve_window_or_selected(window);
    buffer_of(w);
    int place = integer_or_position(position);
    place_marker(w->start_marks[CURRENT_LINES], box_int(place), w->shown_buffer, true);
    w->flags.start_at_bol = false;
    if (noforce == nil)
        w->flags.force_start = true;
    reset_window_ticks(w);
    mark_window_for_regeneration(w);
    return box_int(place);
}

// (set-window-hscroll WINDOW NCOL)
// Make NCOL the number of columns that the text of WINDOW is scrolled to the left.
// Return NCOL.
Lisp_Object set_window_hscroll(Lisp_Object window, Lisp_Object columns)
{
    check_integer(columns);
    ::window* w = resolve_window_or_selected(window);
    int scroll = std::max(unbox_int(columns), 0);
    if (w->hscroll_cols != scroll) {
        w->hscroll_cols = scroll;
        mark_changed_everywhere(change_kind::clip);
    }
    return columns;
}

bool position_visible_in_window(window* w, int position)
{
    const buffer* b = buffer_of(w);
    int start = start_position(w);
    return position >= start && position <= b->zv_char && is_accessible(b, start) &&
           line_start_cache_visible(w, start, position);
}

// (pos-visible-in-window-p &optional POS WINDOW)
// Return t if the character at POS, by default point, is visible in WINDOW.
// WINDOW is by default the selected one.
static Lisp_Object pos_visible_in_window_p(Lisp_Object position, Lisp_Object window)
{
    ::window* w = resolve_window_or_selected(window);
    int place = position == nil ? buffer_of(w)->point_char : integer_or_position(position);
    return box_bool(position_visible_in_window(w, place));
}

// ---- Scrolling

static void start_at_point(window* w, int point)
{
    int half = window_lines_from_pixels(w, w->height_px, false) / 2;
    start_window_at(w, line_start_after_motion(w, point, -half, nullptr));
}

// Return the position that is LINES lines below the window's start, or 0 if there is no more text to show.
static int start_below(window* w, int lines)
{
    const buffer* b = buffer_of(w);
    int start = start_position(w), moved;
    int new_start = line_start_after_motion(w, start, lines, &moved);
    if (new_start >= b->zv_char) // keep a line of text in the window
        new_start = line_start_after_motion(w, new_start, -1, nullptr);
    int end_pos = w->end_pos[CURRENT_LINES];
    bool end_shown = end_pos == -1 || b->text->end_char - end_pos > b->zv_char;
    return new_start <= start || (moved < lines && end_shown) ? 0 : new_start;
}

// Return the position that is LINES lines above the window's start, or a screenful above it if LINES is 0. Return 0
// if the window already shows the start of the text.
static int start_above(window* w, int lines)
{
    int start = start_position(w), moved;
    if (start == buffer_of(w)->begv_char)
        return 0;
    if (lines > 0)
        return line_start_after_motion(w, start, -lines, nullptr);
    // The first `next-screen-context-lines' lines of the window become its last ones.
    int context = next_screen_context_lines - 1;
    int kept = line_start_after_motion(w, start, context, &moved);
    int new_start = line_start_cache_seek(w, kept, moved - context - 1);
    return new_start < start ? new_start : line_start_after_motion(w, start, -1, nullptr);
}

void scroll_window_lines(Lisp_Object window, Lisp_Object count, int direction, errb_mode errb)
{
    ::window* w = as<::window>(window);
    int old_point = point_of(w);
    // If point is out of view, first scroll to it. But if its line is already the first, that line is taller than
    // the window, and scrolling to it would not help.
    if (!position_visible_in_window(w, old_point) &&
        line_start_cache_seek(w, old_point, 0) != start_position(w))
        start_at_point(w, old_point);

    if (count == shared.dash) {
        direction = -direction;
        count = nil;
    }
    int lines;
    if (count != nil) {
        lines = unbox_int(prefix_numeric_value(count)) * direction;
        if (lines == 0)
            return;
    } else {
        lines = direction < 0 ? 0 // start_above() goes back a screenful for 0
                              : std::max(window_displayed_lines(w) - next_screen_context_lines, 1);
    }

    int new_start = lines > 0 ? start_below(w, lines) : start_above(w, -lines);
    if (!new_start) {
        Lisp_Object end = lines > 0 ? errors.end_of_buffer : errors.beginning_of_buffer;
        signal_condition_per_behavior(end, nil, shared.window, errb);
        return;
    }
    start_window_at(w, new_start);
    if (line_start_cache_visible(w, new_start, old_point))
        return;
    move_point_to_line(w, lines > 0 || (lines < 0 && w->is_minibuffer())
                              ? new_start
                              : vertical_motion_by_lines(w, new_start));
    note_scrolled_point(w, old_point);
}

static errb_mode at_buffer_boundary()
{
    return signal_error_on_buffer_boundary ? errb_mode::signal : errb_mode::quiet;
}

static Lisp_Object scroll_selected_window(Lisp_Object n, int direction)
{
    scroll_window_lines(selected_frame_or_error()->selected_win, n, direction,
                        at_buffer_boundary());
    return nil;
}

// (scroll-up &optional N)
// Move the text of the selected window up by N lines, or by nearly a screenful when N is nil.
// When N is `-', move it down by a screenful.
static Lisp_Object scroll_up(Lisp_Object n)
{
    return scroll_selected_window(n, 1);
}

// (scroll-down &optional N)
// Move the text of the selected window down by N lines, or by nearly a screenful when N is nil.
// When N is `-', move it up by a screenful.
static Lisp_Object scroll_down(Lisp_Object n)
{
    return scroll_selected_window(n, -1);
}

static Lisp_Object candidate_for_scrolling(Lisp_Object selected)
{
    if (as<window>(selected)->is_minibuffer() && minibuffer_scroll_window != nil &&
        as<window>(minibuffer_scroll_window)->live())
        return minibuffer_scroll_window;
    if (other_window_scroll_buffer != nil) {
        Lisp_Object buffer = get_buffer(other_window_scroll_buffer);
        Lisp_Object shown = buffer == nil || is_killed_buffer(buffer)
                                ? nil
                                : for_each_window_op(window_walk_op::walk_get_buffer_window, buffer,
                                                     true, nil, false, nil);
        return shown != nil
                   ? shown
                   : call_lisp_3(symbols.display_buffer, other_window_scroll_buffer, t, nil);
    }
    Lisp_Object candidate = next_window(selected, nil, nil, nil);
    return candidate != selected ? candidate : next_window(selected, nil, symbols.visible, nil);
}

// (other-window-for-scrolling)
// Return the window that `scroll-other-window' scrolls.
// In the minibuffer, this is `minibuffer-scroll-window' if that is set. Otherwise it
// is a window that shows `other-window-scroll-buffer', or else the next window.
static Lisp_Object other_window_for_scrolling()
{
    Lisp_Object selected = selected_frame_or_error()->selected_win;
    Lisp_Object candidate = candidate_for_scrolling(selected);
    window* w = candidate == nil ? nullptr : resolve_window_or_selected(candidate);
    if (!w || candidate == selected)
        signal_error_formatted("There is no other window");
    return candidate;
}

// (scroll-other-window &optional N)
// Move the text of another window up by N lines, or by nearly a screenful when N is nil.
// See `other-window-for-scrolling'.
static Lisp_Object scroll_other_window(Lisp_Object n)
{
    scroll_window_lines(other_window_for_scrolling(), n, 1, errb_mode::signal);
    return nil;
}

static Lisp_Object scroll_columns(Lisp_Object n, int direction)
{
    window* w = as<window>(selected_frame_or_error()->selected_win);
    int columns = n == nil ? window_text_width(w, false) - 2 : unbox_int(prefix_numeric_value(n));
    return set_window_hscroll(to_lisp(w), box_int(w->hscroll_cols + direction * columns));
}

// (scroll-left &optional N)
// Scroll the text of the selected window N columns to the left, by default nearly its width.
static Lisp_Object scroll_left(Lisp_Object n)
{
    return scroll_columns(n, 1);
}

// (scroll-right &optional N)
// Scroll the text of the selected window N columns to the right, by default nearly its width.
static Lisp_Object scroll_right(Lisp_Object n)
{
    return scroll_columns(n, -1);
}

// (recenter &optional N WINDOW)
// Scroll WINDOW, by default the selected one, to put point on its line N.
// A negative N counts from the bottom. If N is nil or a plain prefix argument, put
// point in the middle; if N is nil, also redraw the frame.
Lisp_Object recenter(Lisp_Object n, Lisp_Object window)
{
    ::window* w = resolve_window_or_selected(window);
    int point = point_of(w);
    int start;
    if (n == nil || is_cons(n)) {
        start = start_for_point_at_pixel(w, point, window_middle_pixel(w));
        if (n == nil) {
            mark_frame_changed(frame_of(w), change_kind::frame);
            frame_of(w)->clear = true;
        }
    } else {
        start = line_start_cache_seek(w, point, unbox_int(prefix_numeric_value(n)));
    }
    start_window_at(w, start);
    return nil;
}

// ---- Moving point to a line of a window

static Lisp_Object move_to_middle_line(window* w)
{
    const buffer* b = buffer_of(w);
    bool up_to_date = !w->flags.regenerate && b->text->modify_count <= w->seen_modify_tick &&
                      b->extent_change_count <= w->seen_face_tick;
    int start = std::clamp(start_position(w), b->begv_char, b->zv_char);
    line_kind kind = up_to_date ? CURRENT_LINES : MOTION_LINES;
    int point = point_of(w);
    move_point_to_line(w, middle_line_start(w, kind, start, point));
    return box_int(middle_line_index(w, kind, start, point));
}

// (move-to-window-line ARG &optional WINDOW)
// Move point to the start of line ARG of WINDOW, by default the selected one.
// A negative ARG counts from the bottom, and nil means the middle line. Return
// the number of the line.
Lisp_Object move_to_window_line(Lisp_Object line, Lisp_Object window)
{
    ::window* w = resolve_window_or_selected(window);
    const buffer* b = buffer_of(w);
    if (line == nil)
        return move_to_middle_line(w);
    int n = unbox_int(prefix_numeric_value(line)), height = window_displayed_lines(w);
    if (n < 0)
        n += height;

    int start = start_position(w);
    if (!is_accessible(b, start)) {
        start = line_start_after_motion(w, point_of(w), -(height / 2), nullptr);
        start_window_at(w, start);
    }
    int moved;
    move_point_to_line(w, line_start_after_motion(w, start, n, &moved));
    return box_int(moved);
}

// ---- Start-up

constinit primitive window_position_primitives[] = {
    {"window-point", window_point, required(0)},
    {"window-start", window_start, required(0)},
    {"window-end", window_end, required(0)},
    {"set-window-point", set_window_point},
    {"set-window-start", set_window_start, required(2)},
    {"set-window-hscroll", set_window_hscroll},
    {"pos-visible-in-window-p", pos_visible_in_window_p, required(0)},
};

constinit primitive scrolling_primitives[] = {
    {"scroll-up", scroll_up, required(0), interactive("_P")},
    {"scroll-down", scroll_down, required(0), interactive("_P")},
    {"scroll-other-window", scroll_other_window, required(0), interactive("_P")},
    {"other-window-for-scrolling", other_window_for_scrolling},
    {"scroll-left", scroll_left, required(0), interactive("_P")},
    {"scroll-right", scroll_right, required(0), interactive("_P")},
    {"recenter", recenter, required(0), interactive("_P")},
    {"move-to-window-line", move_to_window_line, required(1), interactive("_P")},
};

constinit forwarded_variable scrolling_variables[] = {
    // *The number of lines that stay in view when a window scrolls by a screenful.
    {"next-screen-context-lines", next_screen_context_lines},
    // *Non-nil means that a partly visible last line does not count as visible.
    {"scroll-on-clipped-lines", scroll_on_clipped_lines},
    // The window that `scroll-other-window' scrolls while the minibuffer is selected, or nil.
    {"minibuffer-scroll-window", minibuffer_scroll_window},
    // The buffer whose window `scroll-other-window' scrolls, or nil.
    {"other-window-scroll-buffer", other_window_scroll_buffer},
};

void define_scrolling_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(window_position_primitives);
    define_primitives(scrolling_primitives);
}

void define_scrolling_variables()
{
    next_screen_context_lines = 2;
    scroll_on_clipped_lines = true;
    minibuffer_scroll_window = other_window_scroll_buffer = nil;
    define_forwarded_variables(scrolling_variables);
}
