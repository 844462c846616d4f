// The redisplay driver. A pass visits the devices, frames and windows that may have changed, stops
// for pending input, and chooses the cheapest way to update each window.

#include "display/redisplay.hpp"

#include "console/event_source.hpp"
#include "console/menubar.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/variables.hpp"
#include "display/modeline_constructs.hpp"
#include "display/redisplay_variables.hpp"
#include "display/start_up_steps.hpp"
#include "display/toolbar.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/changes.hpp"
#include "text/excursions.hpp"
#include "text/marker.hpp"

#include <algorithm>

constexpr int preempted_pass_limit = 30; // how many passes in a row may stop for input
static int preempted_pass_count;
int redisplay_no_preempt_depth;
static int last_warning_tick;
bool redisplay_is_running;

static constinit struct {
    symbol_global display_warning_buffer{"display-warning-buffer"},
        executing_kbd_macro{"executing-kbd-macro"},
        redisplay_end_trigger_functions{"redisplay-end-trigger-functions"},
        window_scroll_functions{"window-scroll-functions"},
        window_size_change_functions{"window-size-change-functions"},
        synchronize_minibuffers{"synchronize-minibuffers"},
        truncate_partial_width_windows{"truncate-partial-width-windows"};
} symbols;

// ---- Queries about windows

static bool serves_selected_frame(window* minibuffer)
{
    Lisp_Object selected = device_of(frame_of(minibuffer))->selected_frame;
    return !is_frame(selected) || as<frame>(selected)->minibuf_win == to_lisp(minibuffer);
}

bool asks_for_other_frame(window* w)
{
    Lisp_Object selected = selected_frame();
    return question_in(to_lisp(w)) &&
           !(is_frame(selected) && as<frame>(selected)->minibuf_win == to_lisp(w));
}

bool is_inactive_minibuffer(window* w)
{
    return w->is_minibuffer() && !serves_selected_frame(w) && !question_in(to_lisp(w));
}

bool minibuffers_are_synchronized(buffer* b)
{
    Lisp_Object value = symbol_value_seen_from_buffer(symbols.synchronize_minibuffers, to_lisp(b));
    return value != nil && value != unbound_marker;
}

bool truncates_in_narrow_windows(Lisp_Object buffer)
{
    return symbol_value_seen_from_buffer(symbols.truncate_partial_width_windows, buffer) != nil;
}

bool echo_area_shows_text()
{
    if (!is<buffer>(echo_area_buffer))
        return false;
    const buffer* b = as<buffer>(echo_area_buffer);
    return b->live() && b->begv_char < b->zv_char;
}

int cursor_position_in(window* w)
{
    buffer* b = as<buffer>(w->shown_buffer);
    if (cursor_in_echo_area)
        return w->is_minibuffer() && w->shown_buffer == echo_area_buffer ? b->zv_char : -1;
    if (frame_of(w)->selected_win != to_lisp(w) ||
        (is_inactive_minibuffer(w) && !minibuffers_are_synchronized(b)))
        return -1;
    if (is_selected_window(w))
        return b->point_char;
    const marker* point = as<marker>(w->point_marks[DESIRED_LINES]);
    return point->owner == b ? marker_char_pos(point) : -1;
}

int window_middle_pixel(window* w)
{
    int top = window_top_edge_reserve_height(w), bottom = window_bottom_edge_reserve_height(w);
    return w->top_px + top + ((w->height_px - top - bottom) >> 1);
}

int middle_line_index(window* w, line_kind kind, int start, int point)
{
    if (kind == MOTION_LINES)
        regenerate_window_lines(w, start, point, kind);
    const screen_lines& lines = *window_lines_of_kind(w, kind);
    int middle = window_middle_pixel(w);
    for (int i = w->is_minibuffer() ? 0 : 1; i < lines.cur; ++i)
        if (lines[i].baseline_y + lines[i].line_descent > middle)
            return i;
    return -1;
}

int middle_line_start(window* w, line_kind kind, int start, int point)
{
    int index = middle_line_index(w, kind, start, point);
    if (index < 0)
        return as<buffer>(w->shown_buffer)->zv_char;
    const screen_line& line = (*window_lines_of_kind(w, kind))[index];
    return line.bufpos;
}

// ---- One window

namespace {
enum class output { nothing, modeline, everything };

struct window_refresh {
    window* w;
    frame* f;
    buffer* b;
    int start, point;
    bool selected, inactive, truncation_changed;

    bool frame_has(uint32_t kinds) const { return f->changes & kinds; }
    bool shows_point() const { return point_in_window_lines(w, point, DESIRED_LINES); }
};
} // namespace

static int marker_position_in(Lisp_Object mark, const buffer* b, int otherwise)
{
    const marker* m = as<marker>(mark);
    return m->owner == b ? std::clamp(marker_char_pos(m), b->begv_char, b->zv_char) : otherwise;
}

static bool points_to(Lisp_Object mark, const buffer* b, int position)
{
    const marker* m = as<marker>(mark);
    return m->owner == b && marker_char_pos(m) == position;
}

static void show_from(window_refresh& r, int start)
{
    regenerate_window_lines(r.w, start, r.point, DESIRED_LINES);
    r.w->flags.start_at_bol = pos_at_line_start(r.b, start);
}

static output recentre(window_refresh& r)
{
    ensure_modeline_line(r.w, DESIRED_LINES);
    show_from(r, start_for_point_at_pixel(r.w, r.point, window_middle_pixel(r.w)));
    // Point may still not be visible, for example in a character that is divided between two lines.
    if (!r.shows_point())
        show_from(r, line_start_cache_seek(r.w, r.point, 0));
    return output::everything;
}

static output regenerate_around_point(window_refresh& r)
{
    regenerate_window_lines(r.w, r.start, r.point, DESIRED_LINES);
    if (r.shows_point())
        return output::everything;
    if (scroll_step != 0) {
        int step = r.point < r.start ? -scroll_step : scroll_step;
        show_from(r, line_start_after_motion(r.w, r.start, step, nullptr));
        if (r.shows_point())
            return output::everything;
    }
    return recentre(r);
}

// Keep the start of the window, and move point if it is not visible.
static output keep_start(window_refresh& r)
{
    window* w = r.w;
    w->flags.force_start = false;
    show_from(r, r.start);
    if (r.inactive || r.shows_point())
        return output::everything;
    r.point = std::clamp(middle_line_start(w, DESIRED_LINES, r.start, r.point), r.b->begv_char,
                         r.b->zv_char);
    if (r.selected)
        move_buffer_point(r.b, r.point);
    else // the modeline shows the position of this marker
        place_marker(w->point_marks[CURRENT_LINES], box_int(r.point), w->shown_buffer, false);
    regenerate_window_lines(w, r.start, r.point, DESIRED_LINES);
    return output::everything;
}

static bool is_text_unchanged(const window_refresh& r)
{
    window* w = r.w;
    // Always update the echo area, since its cursor may have moved.
    return w->drawn_buffer == r.b->uid && w->shown_buffer != echo_area_buffer &&
           w->seen_modify_tick >= r.b->text->modify_count &&
           w->seen_face_tick >= r.b->extent_change_count && r.point >= r.start &&
           !(w->is_minibuffer() && r.frame_has(change_bits(change_kind::buffers))) &&
           !r.frame_has(change_bits(change_kind::frame, change_kind::clip)) &&
           !r.truncation_changed;
}

static output modeline_if_changed(const window_refresh& r)
{
    return r.frame_has(change_bits(change_kind::modeline)) ? output::modeline : output::nothing;
}

// Update a window whose text has not changed. The cursor may have moved, appeared or disappeared.
static output follow_point(window_refresh& r)
{
    window* w = r.w;
    int cursor = cursor_position_in(w);
    if (w->flags.regenerate || (line_with_cursor(w) != nullptr) != (cursor > 0) ||
        r.frame_has(change_bits(change_kind::faces, change_kind::window_tree)))
        return regenerate_around_point(r);
    if (points_to(w->seen_point_mark, r.b, r.point))
        return modeline_if_changed(r);
    bool follows = point_in_window_lines(w, r.point, CURRENT_LINES) &&
                   (cursor < 0 || move_cursor_in_window(w, cursor));
    return follows ? output::modeline : regenerate_around_point(r);
}

static bool must_recentre(const window_refresh& r)
{
    const marker* last_start = as<marker>(r.w->seen_start_mark);
    return ((r.w->flags.start_at_bol || r.w->is_minibuffer()) &&
            !pos_at_line_start(r.b, r.start)) ||
           (r.point == r.start && last_start->owner == r.b &&
            marker_char_pos(last_start) > r.point) ||
           r.start >= r.b->zv_char;
}

static output follow_text(window_refresh& r)
{
    return must_recentre(r) ? recentre(r) : regenerate_around_point(r);
}

// A change of the window's width, its truncation or the text above it may have left the window's start in the middle
// of a screen line. If so, move the start to the beginning of that line.
static void start_at_line_on_screen(window_refresh& r)
{
    int unchanged = r.b->unchanged_at_start;
    bool may_have_moved = r.truncation_changed || r.w->drawn_buffer != r.b->uid ||
                          r.w->drawn_width != r.w->width_px ||
                          (unchanged >= 0 && unchanged < r.start);
    if (!may_have_moved || r.w->is_minibuffer() || pos_at_line_start(r.b, r.start))
        return;
    r.start = line_start_cache_seek(r.w, r.start, 0);
    place_marker(r.w->start_marks[DESIRED_LINES], box_int(r.start), r.w->shown_buffer, false);
}

static output bring_up_to_date(window_refresh& r)
{
    if (!r.w->is_minibuffer() && as<marker>(r.w->start_marks[CURRENT_LINES])->owner != r.b)
        return recentre(r);
    if (r.w->flags.force_start || r.inactive)
        return keep_start(r);
    start_at_line_on_screen(r);
    return is_text_unchanged(r) ? follow_point(r) : follow_text(r);
}

// Reset the caches of faces and glyphs only when these may have changed.
static void prepare_caches(const window_refresh& r, bool shows_echo_area)
{
    window* w = r.w;
    bool same_buffer = shows_echo_area || w->drawn_buffer == r.b->uid;
    if (same_buffer && w->face_cache->cur > 0 && !r.frame_has(change_bits(change_kind::faces)))
        mark_face_cache_not_updated(w);
    else
        reset_face_cache(w);
    if (same_buffer && w->glyph_cache->cur > 0)
        refresh_builtin_glyph_cache_entries(w);
    else
        reset_glyph_cache(w);
}

static output bring_modeline_up_to_date(window_refresh& r)
{
    const screen_lines& shown = *window_lines_of_kind(r.w, CURRENT_LINES);
    if (shown.cur == 0 || !shown[0].is_modeline)
        return output::nothing;
    ensure_modeline_line(r.w, DESIRED_LINES);
    return modeline_keeps_height(r.w) ? output::modeline : regenerate_around_point(r);
}

static void record_what_is_drawn(const window_refresh& r)
{
    window* w = r.w;
    w->seen_modify_tick = r.b->text->modify_count;
    w->seen_face_tick = r.b->extent_change_count;
    w->seen_text_end = r.b->text->end_char;
    place_marker(w->seen_start_mark, w->start_marks[DESIRED_LINES], w->shown_buffer, false);
    place_marker(w->seen_point_mark, box_int(r.point), w->shown_buffer, false);
    // Narrowing the buffer limits r.point. In a window that is not selected, keep the old point: the window must return
    // to it after `widen'.
    if (r.selected)
        place_marker(w->point_marks[CURRENT_LINES], box_int(r.point), w->shown_buffer, false);
}

static void draw_everything(const window_refresh& r)
{
    window* w = r.w;
    if (r.frame_has(change_bits(change_kind::frame)))
        window_lines_of_kind(w, CURRENT_LINES)->clear();
    int end = w->end_pos[DESIRED_LINES] < 0 ? r.b->zv_char
                                            : r.b->text->end_char - w->end_pos[DESIRED_LINES] - 1;
    refresh_line_start_cache_range(w, marker_char_pos(as<marker>(w->start_marks[DESIRED_LINES])),
                                   end, true);
    draw_window_desired_lines(w);
}

// Undo show_echo_area. OWN is (WINDOW HSCROLL BUFFER START POINT).
static Lisp_Object show_own_buffer_again(Lisp_Object own)
{
    window* w = as<window>(car_of(own));
    w->hscroll_cols = unbox_int(car_of(own = cdr_of(own)));
    Lisp_Object buffer = w->shown_buffer = car_of(own = cdr_of(own));
    place_marker(w->start_marks[CURRENT_LINES], car_of(own = cdr_of(own)), buffer, true);
    place_marker(w->point_marks[CURRENT_LINES], car_of(cdr_of(own)), buffer, true);
    return nil;
}

// Show the echo area instead of the minibuffer, until the binding stack is unwound.
static void show_echo_area(window* w)
{
    const buffer* b = as<buffer>(w->shown_buffer);
    int start = marker_position_in(w->start_marks[CURRENT_LINES], b, b->begv_char);
    push_unwind_handler(
        show_own_buffer_again,
        cons(to_lisp(w), list_of_four(box_int(w->hscroll_cols), w->shown_buffer, box_int(start),
                                      box_int(window_point_position(w)))));
    w->hscroll_cols = 0;
    w->shown_buffer = echo_area_buffer;
}

// If W has scrolled since the last redisplay and still shows the same buffer, record that.
static void note_scrolling(window* w, const buffer* last_buffer, int last_start)
{
    const marker* start = as<marker>(w->start_marks[CURRENT_LINES]);
    if (last_buffer && start->owner == last_buffer && marker_char_pos(start) != last_start)
        w->flags.scrolled = true;
}

static void refresh_leaf(window* w)
{
    // A message hides a question in the selected frame's minibuffer, but not in other minibuffers.
    bool shows_echo_area = w->is_minibuffer() && echo_area_shows_text() &&
                           w->shown_buffer != echo_area_buffer && !asks_for_other_frame(w);
    int depth = binding_depth();
    if (shows_echo_area)
        show_echo_area(w);

    frame* f = frame_of(w);
    buffer* b = as<buffer>(w->shown_buffer);
    window_refresh r{.w = w,
                     .f = f,
                     .b = b,
                     .start = b->begv_char,
                     .point = b->begv_char,
                     .selected = is_selected_window(w),
                     .inactive = is_inactive_minibuffer(w),
                     .truncation_changed = window_truncates_lines(w) != w->drawn_truncated};
    if (!shows_echo_area) {
        r.start = marker_position_in(w->start_marks[CURRENT_LINES], b, b->begv_char);
        r.point = point_of(w);
    }
    const marker* drawn = as<marker>(w->start_marks[DESIRED_LINES]);
    const buffer* last_buffer = w->is_minibuffer() ? nullptr : drawn->owner;
    int last_start = last_buffer ? marker_char_pos(drawn) : 0;
    place_marker(w->start_marks[DESIRED_LINES], box_int(r.start), w->shown_buffer, false);
    place_marker(w->point_marks[DESIRED_LINES], box_int(r.point), w->shown_buffer, false);
    prepare_caches(r, shows_echo_area);
    output what = bring_up_to_date(r);
    if (what == output::modeline)
        what = bring_modeline_up_to_date(r);
    if (what == output::everything)
        draw_everything(r);
    else if (what == output::modeline)
        draw_modeline(w);
    record_what_is_drawn(r);
    note_scrolling(w, last_buffer, last_start);
    mark_face_cache_clean(w);
    w->flags.regenerate = r.inactive; // so that a minibuffer shows its text when it gets active
    unwind_to_depth(depth);
}

static void refresh_window_chain(Lisp_Object first, bool skip_selected)
{
    for (; is_window(first); first = as<window>(first)->next_sibling)
        refresh_window_display(as<window>(first), skip_selected);
}

void refresh_window_display(window* w, bool skip_selected)
{
    if (!w->is_leaf())
        refresh_window_chain(w->first_vchild != nil ? w->first_vchild : w->first_hchild,
                             skip_selected);
    else if (is<buffer>(w->shown_buffer) &&
             !(skip_selected && frame_of(w)->selected_win == to_lisp(w)))
        refresh_leaf(w);
}

// ---- Frames

static bool gives_way_to_input()
{
    if (redisplay_no_preempt_depth > 0)
        return false;
    return symbol_value_or_nil(symbols.executing_kbd_macro) != nil ||
           (preempted_pass_count < preempted_pass_limit &&
            (noninteractive || user_input_pending()));
}

// Call `redisplay-end-trigger-functions' when the text up to the trigger was shown.
static void check_end_trigger(window* w)
{
    int end = w->last_line_end;
    w->last_line_end = 0;
    if (!w->live() || !is<buffer>(w->shown_buffer) || w->end_trigger == nil || end <= 0)
        return;
    Lisp_Object trigger = w->end_trigger;
    if (is_marker(trigger) && as<marker>(trigger)->owner)
        trigger = box_int(marker_char_pos(as<marker>(trigger)));
    if (!is_integer(trigger)) {
        w->end_trigger = nil;
        return;
    }
    if (end < unbox_int(trigger))
        return;
    Lisp_Object arguments[] = {symbols.redisplay_end_trigger_functions, to_lisp(w), w->end_trigger};
    gc_protect_array guard(arguments, 3);
    w->end_trigger = nil;
    run_hook_args_in_buffer(as<buffer>(w->shown_buffer), 3, arguments, hook_mode::all);
}

// A scroll function of another window may have deleted W.
static void run_scroll_functions(window* w)
{
    if (!w->flags.scrolled || !w->live())
        return;
    w->flags.scrolled = false;
    run_hook_with_values(symbols.window_scroll_functions, to_lisp(w),
                         marker_position(w->start_marks[CURRENT_LINES]));
}

static void run_size_change_functions(frame* f)
{
    bool changed = false;
    for_each_window(f, [&changed](window* w) {
        changed |= w->drawn_height != w->height_px || w->drawn_width != w->width_px;
        w->drawn_height = w->height_px;
        w->drawn_width = w->width_px;
    });
    if (changed)
        run_hook_with_values(symbols.window_size_change_functions, to_lisp(f));
}

// An unwind handler, so that size changes are allowed again even if an error ends the drawing.
static Lisp_Object leave_frame_display(Lisp_Object f)
{
    end_frame_display(as<frame>(f));
    return nil;
}

static void draw_frame(frame* f)
{
    int depth = binding_depth();
    push_unwind_handler(restore_gc_forbidden, box_int(gc_forbidden));
    gc_forbidden = 1;
    push_unwind_handler(leave_frame_display, to_lisp(f));
    begin_frame_display();
    if (f->clear) {
        f->changes |= change_bits(change_kind::frame);
        f->type_ops->clear_frame_op(f);
    }
    refresh_window_display(as<window>(f->selected_win), false);
    refresh_window_chain(f->root_win, true);
    if (is_terminal_frame(f))
        f->type_ops->output_end_op(device_of(f));
    refresh_frame_title_and_icon_name(f);

    f->changes = f->size_change_pending ? change_bits(change_kind::size) : 0;
    f->face_cache_reset = f->clear = false;
    redisplay_changes.marked_everywhere = 0;
    unwind_to_depth(depth);
}

bool refresh_frame_display(frame* f, bool check_preemption)
{
    if (check_preemption && gives_way_to_input())
        return true;
    if (f->size_change_pending)
        request_frame_size(f, f->pending_rows, f->pending_cols, false);
    refresh_frame_menubar(f);
    output_frame_toolbars(f);
    draw_frame(f);
    run_size_change_functions(f);
    for_each_window(f, run_scroll_functions);
    for_each_window(f, check_end_trigger);
    return false;
}

// ---- Devices

static bool refresh_changed_frame(frame* f, bool check_preemption)
{
    refresh_frame_icon(f);
    return f->visibility > 0 && ((f->changes & ~change_bits(change_kind::icon)) || f->clear) &&
           refresh_frame_display(f, check_preemption);
}

static bool refresh_frames(device* d)
{
    frame* selected = as<frame>(d->selected_frame);
    if (refresh_changed_frame(selected, false))
        return true;
    for (Lisp_Object rest = d->frame_list; is_cons(rest); rest = cdr_of(rest))
        if (frame* f = as<frame>(car_of(rest)); f != selected && f->live())
            if (refresh_changed_frame(f, true))
                return true;
    return false;
}

static bool waits_for_size(device* d)
{
    for (Lisp_Object f = d->frame_list; is_cons(f); f = cdr_of(f))
        if (as<frame>(car_of(f))->size_change_pending)
            return true;
    return false;
}

bool refresh_device_display(device* d)
{
    if (d->ops->console_type_symbol == shared.stream || !is_frame(d->selected_frame))
        return false;
    if (gives_way_to_input())
        return true;
    uint32_t changes = d->changes;
    d->changes = 0; // before drawing, because hooks may mark new changes
    if (refresh_frames(d)) {
        d->changes |= changes;
        return true;
    }
    if (waits_for_size(d)) {
        d->changes |= change_bits(change_kind::size);
        redisplay_changes.dirty |= change_bits(change_kind::size);
    }
    return false;
}

// ---- The pass

static void forget_buffer_changes()
{
    for_every_frame([](frame* f) {
        if (f->visibility > 0)
            for_each_window(f, [](window* w) {
                if (is<buffer>(w->shown_buffer)) {
                    keep_known_line_number(as<buffer>(w->shown_buffer));
                    as<buffer>(w->shown_buffer)->unchanged_at_start = -1;
                }
            });
    });
}

static bool refresh_devices()
{
    for (Lisp_Object c = console_list_value; is_cons(c); c = cdr_of(c))
        for (Lisp_Object d = as<console>(car_of(c))->device_list; is_cons(d); d = cdr_of(d))
            if (as<device>(car_of(d))->changes && refresh_device_display(as<device>(car_of(d))))
                return false;
    return true;
}

void redisplay_pass()
{
    if (async_device_change_count)
        apply_async_device_changes();
    notice_moved_overlay_arrow();
    if (!redisplay_changes.dirty && redisplay_no_preempt_depth == 0 &&
        preempted_pass_count < preempted_pass_limit)
        return;
    uint32_t dirty = redisplay_changes.dirty;
    redisplay_changes = {};
    if (!refresh_devices()) {
        ++preempted_pass_count;
        redisplay_changes.dirty |= dirty;
        redisplay_changes.marked_everywhere = 0;
        return;
    }
    preempted_pass_count = 0;
    if (dirty & change_bits(change_kind::faces))
        mark_all_faces_unchanged();
    forget_buffer_changes();
}

static void show_new_warnings()
{
    if (display_warning_tick == last_warning_tick || inhibit_warning_display)
        return;
    last_warning_tick = display_warning_tick;
    call_lisp_0_trapping_errors("Error while displaying warnings", symbols.display_warning_buffer);
}

static Lisp_Object restore_redisplay_flag(Lisp_Object saved)
{
    redisplay_is_running = saved != nil;
    return nil;
}

void run_redisplay()
{
    show_new_warnings();
    int depth = binding_depth();
    push_unwind_handler(restore_redisplay_flag, box_bool(redisplay_is_running));
    redisplay_is_running = true;
    redisplay_pass();
    unwind_to_depth(depth);
}

void refresh_minibuffer_display(frame* f)
{
    window* w = as<window>(f->minibuf_win);
    refresh_window_display(w, false);
    check_end_trigger(w);
}

// ---- Start-up

void register_symbols_redisplay()
{
    define_symbol_globals(symbols);
    define_redisplay_primitives();
}

void startup_redisplay()
{
    redisplay_no_preempt_depth = preempted_pass_count = 0;
    if (initialized && !noninteractive)
        choose_initial_window_system();
}
