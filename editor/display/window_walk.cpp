// The cyclic order of windows, operations on all of them, and the display of temporary output.

#include "core/errors.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

static Lisp_Object temp_buffer_show_function, temp_buffer_show_hook;

static constinit struct {
    symbol_global lambda{"lambda"}, visible{"visible"}, display_buffer{"display-buffer"},
        temp_buffer_show_hook{"temp-buffer-show-hook"};
} symbols;

// ---- The cyclic order
//
// First the leaves of a frame's tree, then the frame's own minibuffer window, then the next frame.

enum class direction { next, previous };

// Return the first or last leaf of the tree below WINDOW.
static Lisp_Object outermost_leaf(Lisp_Object window, direction d)
{
    for (;;) {
        const ::window* w = as<::window>(window);
        if (w->is_leaf())
            return window;
        window = w->first_hchild != nil ? w->first_hchild : w->first_vchild;
        while (d == direction::previous && as<::window>(window)->next_sibling != nil)
            window = as<::window>(window)->next_sibling;
    }
}

static Lisp_Object frame_entry(Lisp_Object frame, direction d)
{
    const ::frame* f = as<::frame>(frame);
    return d == direction::previous && f->has_minibuffer ? f->minibuf_win : f->root_win;
}

static Lisp_Object neighbour_frame(Lisp_Object frame, Lisp_Object all_frames, Lisp_Object device,
                                   direction d)
{
    if (all_frames == nil)
        return frame;
    Lisp_Object other = d == direction::next ? step_frame_cycle(frame, all_frames, device)
                                             : step_frame_cycle_back(frame, all_frames, device);
    return other == frame || other == nil ? selected_frame() : other;
}

static Lisp_Object neighbour_leaf(Lisp_Object window, Lisp_Object all_frames, Lisp_Object device,
                                  direction d)
{
    for (;;) {
        const ::window* w = as<::window>(window);
        Lisp_Object sibling = d == direction::next ? w->next_sibling : w->prev_sibling;
        if (sibling != nil)
            return outermost_leaf(sibling, d);
        if (w->parent_win == nil)
            return outermost_leaf(
                frame_entry(neighbour_frame(w->owner_frame, all_frames, device, d), d), d);
        window = w->parent_win;
    }
}

static Lisp_Object neighbour_window(Lisp_Object window, Lisp_Object minibuffer,
                                    Lisp_Object all_frames, Lisp_Object device, direction d)
{
    const ::window* w = resolve_window_or_selected(window);
    Lisp_Object start = to_lisp(w);
    auto counts = [=](Lisp_Object x) {
        return minibuffer == t || (minibuffer == nil && question_in(x));
    };

    if (all_frames == nil) {
        if (counts(frame_of(w)->minibuf_win))
            all_frames = frame_of(w)->minibuf_win;
    } else if (is_frame(all_frames) && all_frames != w->owner_frame) {
        return frame_first_leaf(resolve_frame_arg(all_frames));
    } else if (all_frames != symbols.visible && all_frames != box_int(0) && all_frames != t) {
        all_frames = nil;
    }

    // Without this limit, the loop could run forever: through minibuffers that do not count, without
    // ever reaching START.
    Lisp_Object x = start;
    for (int steps = 0; steps < 1000; ++steps) {
        x = neighbour_leaf(x, all_frames, device, d);
        if (!as<::window>(x)->is_minibuffer() || counts(x) || x == start)
            return x;
    }
    return start;
}

// (next-window &optional WINDOW MINIBUF ALL-FRAMES DEVICE)
// Return the window after WINDOW, by default the selected one, in the cyclic order.
// MINIBUF t includes the minibuffer window, nil includes it while it is in use,
// and any other value excludes it.
// ALL-FRAMES selects the frames: t means all frames, `visible' means the visible
// ones, 0 means the visible and the iconified ones, and a frame means only that one.
// nil means the frame of WINDOW and, if the minibuffer window is included, all
// frames that use it. Any other value means only the frame of WINDOW.
// DEVICE limits the frames to those of a device, console or console type.
// nil means the console of WINDOW, and t all devices.
Lisp_Object next_window(Lisp_Object window, Lisp_Object minibuffer, Lisp_Object all_frames,
                        Lisp_Object device)
{
    return neighbour_window(window, minibuffer, all_frames, device, direction::next);
}

// (previous-window &optional WINDOW MINIBUF ALL-FRAMES DEVICE)
// Return the window before WINDOW in the cyclic order.
// The arguments are those of `next-window'.
Lisp_Object previous_window(Lisp_Object window, Lisp_Object minibuffer, Lisp_Object all_frames,
                            Lisp_Object device)
{
    return neighbour_window(window, minibuffer, all_frames, device, direction::previous);
}

// (next-vertical-window &optional WINDOW)
// Return the window below WINDOW, by default the selected one.
// For the lowest window, return the first one.
static Lisp_Object next_vertical_window(Lisp_Object window)
{
    const ::window* w = resolve_window_or_selected(window);
    if (w->is_minibuffer())
        return nil;
    Lisp_Object root = frame_of(w)->root_win;
    for (; w->parent_win != nil; w = as<::window>(w->parent_win))
        if (as<::window>(w->parent_win)->first_vchild != nil && w->next_sibling != nil)
            return w->next_sibling;
    return outermost_leaf(root, direction::next);
}

// (other-window N &optional ALL-FRAMES DEVICE)
// Select the Nth next window in the cyclic order, or a previous one if N is negative.
// ALL-FRAMES and DEVICE are as for `next-window'.
static Lisp_Object other_window(Lisp_Object n, Lisp_Object all_frames, Lisp_Object device)
{
    check_integer(n);
    Lisp_Object window = selected_frame_or_error()->selected_win;
    for (int i = unbox_int(n); i > 0; --i)
        window = next_window(window, nil, all_frames, device);
    for (int i = unbox_int(n); i < 0; ++i)
        window = previous_window(window, nil, all_frames, device);
    select_window(window);
    return nil;
}

// ---- The walk

constexpr int most_windows = 499; // ends the walk even in a broken tree

struct window_walk {
    window_walk_op operation;
    Lisp_Object object;
    bool minibuffers, dedicated_too;
    Lisp_Object all_frames;
    Lisp_Object best = nil;
    // `last' is the last window to visit, or nil if leave_frame() skipped it.
    Lisp_Object next = nil, last = nil;
    int count = 0;

    Lisp_Object after(Lisp_Object window) const
    {
        return next_window(window, box_bool(minibuffers), all_frames, t);
    }
    // Both return true to end the whole walk early.
    bool visit_from(Lisp_Object first);
    bool visit(Lisp_Object window);

    void leave_frame(frame* f);
    bool remove_dedicated_frame(window* w);
    void remove_buffer(window* w);
};

static bool is_full_width(const window* w)
{
    for (; w->parent_win != nil; w = as<window>(w->parent_win))
        if (as<window>(w->parent_win)->first_hchild != nil &&
            (w->prev_sibling != nil || w->next_sibling != nil))
            return false;
    return true;
}

static int64_t area(Lisp_Object window)
{
    return int64_t(as<::window>(window)->height_px) * as<::window>(window)->width_px;
}

static int stamp(Lisp_Object window)
{
    return unbox_int(as<::window>(window)->use_stamp);
}

static void show_other_buffer(window* w)
{
    Lisp_Object other = other_buffer(w->shown_buffer, nil, nil);
    set_window_buffer(to_lisp(w),
                      other != nil ? other : get_buffer_create(string_from_zstring("*scratch*")));
}

// Skip the remaining windows of F. The caller deletes F.
void window_walk::leave_frame(frame* f)
{
    while (last != nil && frame_of(as<window>(next)) == f) {
        if (next == last)
            last = nil;
        else
            next = after(next);
    }
}

bool window_walk::remove_dedicated_frame(window* w)
{
    frame* f = frame_of(w);
    if (f->root_win != to_lisp(w) || w->dedicated_to == nil || !other_visible_frame_p(f))
        return false;
    leave_frame(f);
    delete_frame_core(f, false, false, false);
    return true;
}

void window_walk::remove_buffer(window* w)
{
    if (remove_dedicated_frame(w))
        return;
    if (w->parent_win != nil)
        delete_window(to_lisp(w), nil);
    else
        show_other_buffer(w);
}

bool window_walk::visit(Lisp_Object window)
{
    ::window* w = as<::window>(window);
    bool shows_object = w->shown_buffer == object;
    // Nobody sees the frame of a stream console, but it is the only one in batch mode.
    bool unseen = is_stream_frame(frame_of(w)) && !noninteractive;
    bool excluded = w->is_minibuffer() || (w->dedicated_to != nil && !dedicated_too) || unseen;
    switch (operation) {
    case window_walk_op::walk_get_buffer_window:
        if (shows_object && !unseen)
            best = window;
        return best != nil;
    case window_walk_op::walk_get_lru:
        if (!excluded && (object == nil || is_full_width(w)) &&
            (best == nil || stamp(window) < stamp(best)))
            best = window;
        break;
    case window_walk_op::walk_delete_other:
        if (window != object && w->parent_win != nil)
            delete_window(window, nil);
        break;
    case window_walk_op::walk_delete_buffer_windows:
        if (shows_object)
            remove_buffer(w);
        break;
    case window_walk_op::walk_get_largest:
        if (!excluded && (best == nil || area(window) > area(best)))
            best = window;
        break;
    case window_walk_op::walk_replace_buffer:
        if (shows_object && !remove_dedicated_frame(w)) {
            w->dedicated_to = nil;
            show_other_buffer(w);
        }
        break;
    }
    return false;
}

bool window_walk::visit_from(Lisp_Object first)
{
    last = previous_window(first, box_bool(minibuffers), all_frames, t);
    for (Lisp_Object window = first;; window = next) {
        next = after(window);
        if (++count > most_windows) {
            best = nil;
            return true;
        }
        bool is_last = window == last;
        bool skipped =
            as<::window>(window)->is_minibuffer() && !(minibuffers && question_in(window));
        if (!skipped && visit(window))
            return true;
        // visit() can run hooks, which may have deleted the next window.
        if (is_last || last == nil || !as<::window>(next)->live())
            return false;
    }
}

Lisp_Object for_each_window_op(window_walk_op operation, Lisp_Object object, bool minibuffers,
                               Lisp_Object frames, bool dedicated_too, Lisp_Object device_spec)
{
    Lisp_Object only_frame = is_frame(frames) ? frames : frames == nil ? selected_frame() : nil;
    window_walk walk{operation, object, minibuffers, dedicated_too, t};
    if (only_frame != nil)
        walk.all_frames = symbols.lambda;
    else if (frames == box_int(0) || frames == symbols.visible)
        walk.all_frames = frames;

    // Protect these lists from garbage collection: the walk may delete devices and consoles.
    Lisp_Object consoles = console_list_value, devices = nil;
    gc_protect guard(walk.object, walk.best, walk.next, walk.last, consoles, devices);
    for (; is_cons(consoles); consoles = cdr_of(consoles))
        for (devices = as<console>(car_of(consoles))->device_list; is_cons(devices);
             devices = cdr_of(devices)) {
            device* d = as<device>(car_of(devices));
            Lisp_Object frame = only_frame != nil ? only_frame : d->selected_frame;
            if (frame == nil || !as<::frame>(frame)->live() ||
                !device_matches_frame_spec(frame, to_lisp(d), device_spec))
                continue;
            if (walk.visit_from(is_window(object) ? object : as<::frame>(frame)->selected_win) ||
                only_frame != nil)
                return walk.best;
        }
    return walk.best;
}

// (get-buffer-window BUFFER &optional FRAMES DEVICE)
// Return a window that shows BUFFER, or nil.
// FRAMES nil means the selected frame, t all frames, `visible' the visible ones,
// 0 the visible or iconified ones, and a frame only that one. If DEVICE is
// given, the search begins there, but continues on other devices.
Lisp_Object get_buffer_window(Lisp_Object buffer, Lisp_Object frames, Lisp_Object device)
{
    buffer = get_buffer(buffer);
    if (!is<::buffer>(buffer))
        return nil;
    return for_each_window_op(window_walk_op::walk_get_buffer_window, buffer, true, frames, true,
                              device);
}

// (get-lru-window &optional FRAMES DEVICE)
// Return the least recently selected window, if possible an unselected one as wide as its frame.
// Minibuffers and dedicated windows are excluded. FRAMES and DEVICE are as for
// `get-buffer-window'.
static Lisp_Object get_lru_window(Lisp_Object frames, Lisp_Object device)
{
    Lisp_Object wide =
        for_each_window_op(window_walk_op::walk_get_lru, t, false, frames, false, device);
    if (wide != nil && wide != selected_window_or_nil())
        return wide;
    return for_each_window_op(window_walk_op::walk_get_lru, nil, false, frames, false, device);
}

// (get-largest-window &optional FRAMES DEVICE)
// Return the largest window.
// Minibuffers and dedicated windows are excluded. FRAMES and DEVICE are as for
// `get-buffer-window'.
static Lisp_Object get_largest_window(Lisp_Object frames, Lisp_Object device)
{
    return for_each_window_op(window_walk_op::walk_get_largest, nil, false, frames, false, device);
}

// (delete-other-windows &optional WINDOW)
// Make WINDOW, by default the selected one, fill its frame.
// Its text stays at the same place on the screen.
static Lisp_Object delete_other_windows(Lisp_Object window)
{
    ::window* w = resolve_window_or_selected(window);
    if (w->is_minibuffer() && w->top_px > 0)
        signal_error_formatted("Can't expand minibuffer to full frame");
    int top = w->top_px;
    for_each_window_op(window_walk_op::walk_delete_other, to_lisp(w), false, w->owner_frame, true,
                       nil);
    if (w->is_minibuffer() || !is<buffer>(w->shown_buffer))
        return nil;
    const buffer* b = as<buffer>(w->shown_buffer);
    auto accessible = [b](int position) {
        return b->begv_char <= position && position <= b->zv_char;
    };
    // Do not set force_start: redisplay must choose another start if this one does not show point.
    int start = marker_char_pos(as<marker>(w->start_marks[CURRENT_LINES]));
    if (accessible(start)) {
        start = start_for_point_at_pixel(w, start, top);
        if (accessible(start)) {
            set_marker(w->start_marks[CURRENT_LINES], box_int(start), w->shown_buffer);
            w->flags.start_at_bol = pos_at_line_start(b, start);
        }
    }
    return nil;
}

static Lisp_Object live_buffer_argument(Lisp_Object object)
{
    Lisp_Object buffer = get_buffer(object);
    if (!is<::buffer>(buffer))
        signal_wrong_type(predicates.bufferp, object);
    return buffer;
}

// (delete-windows-on BUFFER &optional FRAMES DEVICE)
// Delete all windows that show BUFFER.
// If a window is the only one on its frame, show another buffer in it instead, or
// delete the frame if the window is dedicated and another frame is visible or
// iconified. If FRAMES is nil, do this on all frames; if it is a frame, only on
// that one; otherwise, only on the selected frame.
// DEVICE is as for `get-buffer-window'.
static Lisp_Object delete_windows_on(Lisp_Object buffer, Lisp_Object frames, Lisp_Object device)
{
    if (!is_frame(frames))
        frames = frames == nil ? t : nil;
    if (buffer != nil)
        for_each_window_op(window_walk_op::walk_delete_buffer_windows, live_buffer_argument(buffer),
                           false, frames, false, device);
    return nil;
}

// (replace-buffer-in-windows BUFFER)
// Show another buffer in all windows that show BUFFER.
// If such a window is dedicated and the only one on its frame, delete the frame
// instead, if another frame is visible or iconified.
static Lisp_Object replace_buffer_in_all_windows(Lisp_Object buffer)
{
    if (buffer != nil)
        for_each_window_op(window_walk_op::walk_replace_buffer, live_buffer_argument(buffer), false,
                           t, false, nil);
    return nil;
}

void replace_buffer_in_windows(Lisp_Object buffer)
{
    replace_buffer_in_all_windows(buffer);
    // The call above skips minibuffer windows.
    for_every_frame([buffer](frame* f) {
        window* w = f->minibuf_win == nil ? nullptr : as<window>(f->minibuf_win);
        if (!w || w->shown_buffer != buffer)
            return;
        w->dedicated_to = nil;
        set_window_buffer(f->minibuf_win, minibuffer_buffer);
    });
}

// ---- Temporary output

static void run_show_hook(Lisp_Object window)
{
    int depth = binding_depth();
    push_unwind_handler(restore_configuration_unwind, current_window_configuration(nil));
    select_window(window);
    run_hook_symbol(symbols.temp_buffer_show_hook);
    unwind_to_depth(depth);
}

void display_temp_output_buffer(Lisp_Object buffer, Lisp_Object same_frame)
{
    ::buffer* b = as<::buffer>(buffer);
    if (!b->live())
        return; // killed by the code that should have filled it
    b->text->save_count = b->text->modify_count;
    widen_buffer(b);
    move_buffer_point(b, 1);
    if (temp_buffer_show_function != nil) {
        call_lisp_1(temp_buffer_show_function, buffer);
        return;
    }
    // The buffer cannot be shown without frames, or before the Lisp library is loaded.
    if (selected_frame() == nil || fboundp(symbols.display_buffer) == nil)
        return;
    Lisp_Object window = call_lisp_3(symbols.display_buffer, buffer, nil, same_frame);
    ::window* w = resolve_window_or_selected(window);
    gc_protect guard(window);
    if (w->owner_frame != selected_frame())
        make_frame_visible(w->owner_frame);
    minibuffer_scroll_window = window;
    w->hscroll_cols = 0;
    for (Lisp_Object m :
         {w->start_marks[CURRENT_LINES], w->point_marks[CURRENT_LINES], w->scrollbar_point_mark})
        place_marker(m, box_int(1), w->shown_buffer, true);
    if (!preparing_for_armageddon && temp_buffer_show_hook != nil)
        run_show_hook(window);
}

// ---- Start-up

constinit primitive window_walk_primitives[] = {
    {"next-window", next_window, required(0)},
    {"previous-window", previous_window, required(0)},
    {"next-vertical-window", next_vertical_window, required(0)},
    {"other-window", other_window, required(1), interactive("p")},
    {"get-buffer-window", get_buffer_window, required(1)},
    {"get-lru-window", get_lru_window, required(0)},
    {"get-largest-window", get_largest_window, required(0)},
    {"delete-other-windows", delete_other_windows, required(0), interactive("")},
    {"delete-windows-on", delete_windows_on, required(1),
     interactive("bDelete windows on (buffer): ")},
    {"replace-buffer-in-windows", replace_buffer_in_all_windows,
     interactive("bReplace buffer in windows: ")},
};

constinit forwarded_variable window_walk_variables[] = {
    // The function that displays buffers with temporary output, or nil.
    // Its argument is the buffer.
    {"temp-buffer-show-function", temp_buffer_show_function},
    // Normal hook run in the window that shows temporary output.
    // It is not run if `temp-buffer-show-function' is set.
    {"temp-buffer-show-hook", temp_buffer_show_hook},
};

void define_window_walk_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(window_walk_primitives);
}

void define_window_walk_variables()
{
    temp_buffer_show_function = temp_buffer_show_hook = nil;
    define_forwarded_variables(window_walk_variables);
}
