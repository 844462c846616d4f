// The Lisp interface of redisplay: variables, specifiers, and functions that draw at once.

#include "display/redisplay_variables.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/bindings.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <cstdlib>
#include <cstring>
#include <unistd.h>

int redisplay_cache_adjustment, pixel_vertical_clip_threshold, pixel_horizontal_clip_threshold,
    scroll_step, display_warning_tick;
bool truncate_partial_width_windows, visible_bell, no_redraw_on_reenter, cursor_in_echo_area,
    inhibit_warning_display, column_number_start_at_one;
Lisp_Object global_mode_string, overlay_arrow_position, overlay_arrow_string, window_system,
    initial_window_system, bar_cursor;
static Lisp_Object window_size_change_functions, window_scroll_functions,
    redisplay_end_trigger_functions;

static void cursor_place_changed(Lisp_Object, Lisp_Object*, Lisp_Object, int)
{
    mark_changed_everywhere(change_kind::point);
}
static void cursor_look_changed(Lisp_Object, Lisp_Object*, Lisp_Object, int)
{
    mark_changed_everywhere(change_kind::faces);
}

// Nothing reports that the overlay arrow's marker moved, so compare it with its last position.
static Lisp_Object last_arrow_position;

void notice_moved_overlay_arrow()
{
    if (!is_marker(overlay_arrow_position))
        return;
    const marker *arrow = as<marker>(overlay_arrow_position),
                 *last = as<marker>(last_arrow_position);
    if (arrow->owner == last->owner &&
        (!arrow->owner || marker_char_pos(arrow) == marker_char_pos(last)))
        return;
    place_marker(last_arrow_position, overlay_arrow_position, buffer_to_lisp(arrow->owner), false);
    mark_changed_everywhere(change_kind::clip);
}

constinit forwarded_variable redisplay_variables[] = {
    // If a position is outside the cache of line starts, extend the cache towards it at most this many times.
    // If that is not enough, clear the cache and start it again at the position.
    {"redisplay-cache-adjustment", redisplay_cache_adjustment},
    // A partly visible last line is shown only if at least this many pixels of it are visible.
    // This applies only to window systems.
    {"pixel-vertical-clip-threshold", pixel_vertical_clip_threshold, mark_clip_changed_everywhere},
    // A glyph that does not fit moves to the next line if fewer pixels than this are left for it.
    {"pixel-horizontal-clip-threshold", pixel_horizontal_clip_threshold,
     mark_clip_changed_everywhere},
    // An element for the modelines of all windows, such as the time or the arrival of mail.
    {"global-mode-string", global_mode_string},
    // A marker at the start of the line on which `overlay-arrow-string' is shown.
    {"overlay-arrow-position", overlay_arrow_position, mark_clip_changed_everywhere},
    // A string or glyph shown over the beginning of the line at `overlay-arrow-position'.
    {"overlay-arrow-string", overlay_arrow_string, mark_clip_changed_everywhere},
    // *How many lines to scroll when point leaves the window.
    // If point is still not visible, or if this is 0, put point in the middle of
    // the window.
    {"scroll-step", scroll_step},
    // *Non-nil means truncate lines in all windows narrower than their frame.
    {"truncate-partial-width-windows", truncate_partial_width_windows,
     mark_clip_changed_everywhere},
    // *Non-nil means flash the screen instead of ringing the bell.
    {"visible-bell", visible_bell},
    // *Non-nil means do not redraw the screen when the editor resumes after being suspended.
    {"no-redraw-on-reenter", no_redraw_on_reenter},
    // The window system of the selected console: `x', or nil for a terminal.
    {"window-system", window_system},
    // The type of the device with the first frame: `x' or `tty'.
    {"initial-window-system", initial_window_system},
    // Non-nil means put the cursor in the echo area when there is a message.
    {"cursor-in-echo-area", cursor_in_echo_area, cursor_place_changed},
    // *Non-nil means show the cursor as a bar, one pixel wide if this is t, else two.
    {"bar-cursor", bar_cursor, cursor_look_changed},
    // A number that changes with every new warning.
    {"display-warning-tick", display_warning_tick},
    // *Non-nil means do not show the buffer of warnings.
    {"inhibit-warning-display", inhibit_warning_display},
    // Functions called with a frame after the sizes of its windows changed.
    {"window-size-change-functions", window_size_change_functions},
    // Functions called after a window scrolled, with the window and its new start.
    {"window-scroll-functions", window_scroll_functions},
    // Functions called after a window has shown its text up to a certain position, its end trigger.
    // Their arguments are the window and the trigger, which is removed before the calls.
    // Nothing sets an end trigger, so the functions are never called.
    {"redisplay-end-trigger-functions", redisplay_end_trigger_functions},
    // *Non-nil means the modeline counts columns from 1, not from 0.
    {"column-number-start-at-one", column_number_start_at_one},
};

void register_variables_redisplay()
{
    redisplay_cache_adjustment = 2;
    pixel_vertical_clip_threshold = pixel_horizontal_clip_threshold = 5;
    scroll_step = display_warning_tick = 0;
    truncate_partial_width_windows = inhibit_warning_display = column_number_start_at_one = true;
    visible_bell = no_redraw_on_reenter = cursor_in_echo_area = false;
    for (Lisp_Object* variable :
         {&global_mode_string, &overlay_arrow_position, &overlay_arrow_string, &window_system,
          &initial_window_system, &bar_cursor, &window_size_change_functions,
          &window_scroll_functions, &redisplay_end_trigger_functions})
        *variable = nil;
    define_forwarded_variables(redisplay_variables);
    last_arrow_position = make_marker();
    register_static_root(&last_arrow_position);
}

// ---- Specifiers

static Lisp_Object left_margin_width, right_margin_width, minimum_line_ascent, minimum_line_descent,
    use_left_overflow, use_right_overflow, text_cursor_visible_p;

constinit forwarded_variable redisplay_specifiers[] = {
    // The width of the left margin of windows, in characters.
    // This is a specifier; use `set-specifier' to change it.
    {"left-margin-width", value_kind::const_specifier, &left_margin_width},
    // The width of the right margin of windows, in characters.
    // This is a specifier; use `set-specifier' to change it.
    {"right-margin-width", value_kind::const_specifier, &right_margin_width},
    // The minimum height of lines above their baseline, in pixels.
    // This is a specifier; use `set-specifier' to change it.
    {"minimum-line-ascent", value_kind::const_specifier, &minimum_line_ascent},
    // The minimum height of lines below their baseline, in pixels.
    // This is a specifier; use `set-specifier' to change it.
    {"minimum-line-descent", value_kind::const_specifier, &minimum_line_descent},
    // Non-nil means move glyphs to the margin if they do not fit in the white space before the text.
    // This is a specifier; use `set-specifier' to change it.
    {"use-left-overflow", value_kind::const_specifier, &use_left_overflow},
    // Non-nil means move glyphs to the margin if they do not fit in the white space after the text.
    // This is a specifier; use `set-specifier' to change it.
    {"use-right-overflow", value_kind::const_specifier, &use_right_overflow},
    // Non-nil means show the text cursor.
    // This is a specifier; use `set-specifier' to change it.
    {"text-cursor-visible-p", value_kind::const_specifier, &text_cursor_visible_p},
};

static void text_cursor_visibility_changed(Lisp_Object, window* w, Lisp_Object)
{
    if (frame_of(w)->created)
        redraw_frame_cursor(frame_of(w), true);
}

void register_late_variables_redisplay()
{
    define_forwarded_variables(redisplay_specifiers);
    Lisp_Object natnum = intern_zstring("natnum"), boolean = shared.boolean, zero = box_int(0);
    left_margin_width = make_cached_specifier(
        natnum, zero, {window_value::left_margin_width, window_cached_spec_changed});
    right_margin_width = make_cached_specifier(
        natnum, zero, {window_value::right_margin_width, window_cached_spec_changed});
    minimum_line_ascent = make_cached_specifier(
        natnum, zero, {window_value::minimum_line_ascent, window_cached_spec_changed});
    minimum_line_descent = make_cached_specifier(
        natnum, zero, {window_value::minimum_line_descent, window_cached_spec_changed});
    use_left_overflow = make_cached_specifier(
        boolean, nil, {window_value::use_left_overflow, window_cached_spec_changed});
    use_right_overflow = make_cached_specifier(
        boolean, nil, {window_value::use_right_overflow, window_cached_spec_changed});
    text_cursor_visible_p = make_cached_specifier(
        boolean, t, {window_value::text_cursor_visible_p, text_cursor_visibility_changed});
}

// ---- Requests to draw now

static Lisp_Object restore_no_preempt_depth(Lisp_Object saved)
{
    redisplay_no_preempt_depth = unbox_int(saved);
    return nil;
}

template <class Refresh> static Lisp_Object draw_now(Lisp_Object no_preempt, Refresh refresh)
{
    int depth = binding_depth();
    if (no_preempt != nil) {
        push_unwind_handler(restore_no_preempt_depth, box_int(redisplay_no_preempt_depth));
        ++redisplay_no_preempt_depth;
    }
    refresh();
    return unwind_to_depth(depth, nil);
}

// (redraw-frame &optional FRAME NO-PREEMPT)
// Clear FRAME and draw it again.
// With NO-PREEMPT non-nil, do so even if input is pending.
Lisp_Object redraw_frame(Lisp_Object frame, Lisp_Object no_preempt)
{
    ::frame* f = resolve_frame_arg(frame);
    f->clear = true;
    return draw_now(no_preempt, [&] { refresh_frame_display(f, true); });
}

// (redisplay-frame &optional FRAME NO-PREEMPT)
// Draw what has changed on FRAME.
// With NO-PREEMPT non-nil, do so even if input is pending.
Lisp_Object redisplay_frame(Lisp_Object frame, Lisp_Object no_preempt)
{
    ::frame* f = resolve_frame_arg(frame);
    return draw_now(no_preempt, [&] { refresh_frame_display(f, true); });
}

// (redraw-device &optional DEVICE NO-PREEMPT)
// Clear all frames of DEVICE and draw them again.
// With NO-PREEMPT non-nil, do so even if input is pending.
Lisp_Object redraw_device(Lisp_Object device, Lisp_Object no_preempt)
{
    ::device* d = resolve_device_arg(device);
    for (Lisp_Object f = d->frame_list; is_cons(f); f = cdr_of(f))
        as<::frame>(car_of(f))->clear = true;
    return draw_now(no_preempt, [&] { refresh_device_display(d); });
}

// (redisplay-device &optional DEVICE NO-PREEMPT)
// Draw what has changed on the frames of DEVICE.
// With NO-PREEMPT non-nil, do so even if input is pending.
Lisp_Object redisplay_device(Lisp_Object device, Lisp_Object no_preempt)
{
    ::device* d = resolve_device_arg(device);
    return draw_now(no_preempt, [&] { refresh_device_display(d); });
}

// (redisplay-echo-area)
// Show the current message at once.
static Lisp_Object redisplay_echo_area()
{
    for_each_device([](device* d) {
        for (Lisp_Object rest = d->frame_list; is_cons(rest); rest = cdr_of(rest))
            if (frame* f = as<frame>(car_of(rest)); f->visibility > 0 && f->has_minibuffer)
                refresh_minibuffer_display(f);
        if (d->ops->console_type_symbol == shared.tty)
            d->ops->output_end_op(d);
    });
    return nil;
}

// (redraw-modeline &optional ALL)
// Make the next redisplay draw the modelines of all windows again.
// ALL is ignored.
static Lisp_Object redraw_modeline(Lisp_Object)
{
    mark_changed_everywhere(change_kind::modeline);
    return nil;
}

// (force-cursor-redisplay &optional FRAME)
// Draw the text cursor of FRAME again.
static Lisp_Object force_cursor_redisplay(Lisp_Object frame)
{
    redraw_frame_cursor(resolve_frame_arg(frame), true);
    return nil;
}

constinit primitive redisplay_primitives[] = {
    {"redisplay-echo-area", redisplay_echo_area},
    {"redraw-frame", redraw_frame, required(0)},
    {"redisplay-frame", redisplay_frame, required(0)},
    {"redraw-device", redraw_device, required(0)},
    {"redisplay-device", redisplay_device, required(0)},
    {"redraw-modeline", redraw_modeline, required(0)},
    {"force-cursor-redisplay", force_cursor_redisplay, required(0)},
};

void define_redisplay_primitives()
{
    define_primitives(redisplay_primitives);
}

// ---- The initial window system

[[noreturn]] static void refuse_to_start(const char* message)
{
    print_to_stderr("%s", message);
    std::exit(1);
}

void choose_initial_window_system()
{
    if (std::strcmp(initial_console_type, "x") == 0) {
        window_system = initial_window_system = shared.x;
        return;
    }
    if (!isatty(STDIN_FILENO))
        refuse_to_start("Tessel: standard input is not a tty\n");
    if (!std::getenv("TERM"))
        refuse_to_start("Please set the environment variable TERM; see tset(1).\n");
    initial_window_system = shared.tty;
}
