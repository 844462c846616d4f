// Scrollbars: their values, and the commands that they run. The window system draws them. On
// terminals, only the commands have an effect.

#include "display/scrollbar.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/features.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"
#include "text/line_scan.hpp"
#include "text/marker.hpp"

#include <algorithm>
#include <utility>

static Lisp_Object scrollbar_width, scrollbar_height, scrollbar_pointer_glyph;

static constinit struct {
    symbol_global windowp{"windowp"},
        init_scrollbar_from_resources{"init-scrollbar-from-resources"};
} symbols;

static bool has_scrollbars(const frame* f)
{
    return f->type_ops->scrollbar_create_op;
}

// ---- Values

struct shown_range {
    int start, end; // of the text in the window
};

static shown_range displayed_text(window* w)
{
    if (!is<buffer>(w->shown_buffer))
        return {0, 1};
    buffer* b = as<buffer>(w->shown_buffer);
    int start = marker_char_pos(as<marker>(w->start_marks[CURRENT_LINES]));
    int end = b->text->end_char - w->end_pos[CURRENT_LINES];
    // The mouse can drag the thumb to a place within the first line shown. Keep the thumb there, instead of
    // moving it to the start of that line.
    const marker* dragged = as<marker>(w->scrollbar_point_mark);
    if (dragged->owner) {
        int place = marker_char_pos(dragged);
        if (start <= place && place <= scan_to_newline_quiet(b, start, 1))
            start = place;
    }
    return {start, std::max(end, start + 1)};
}

static void set_vertical_range(window* w, wlib_scrollbar_values* values)
{
    auto keep_thumb = frame_of(w)->type_ops->scrollbar_keep_thumb_op;
    if ((keep_thumb && keep_thumb()) || !is<buffer>(w->shown_buffer))
        return;
    const buffer* b = as<buffer>(w->shown_buffer);
    shown_range text = displayed_text(w);
    values->minimum = b->begv_char;
    values->maximum = std::max(b->zv_char, b->begv_char + 1);
    values->slider_size = std::min(text.end - text.start, values->maximum - values->minimum);
    values->slider_position = text.start;
}

static void set_horizontal_range(window* w, wlib_scrollbar_values* values)
{
    int columns = window_text_width(w, false) - 1, widest = w->max_line_chars;
    values->minimum = 0;
    if (widest < columns) {
        values->maximum = values->slider_size = 1;
        values->slider_position = std::min(w->hscroll_cols, 1);
    } else {
        values->maximum = widest + 2;
        values->slider_size = columns;
        values->slider_position = std::min(w->hscroll_cols, widest + 2 - columns);
    }
}

static void update_scrollbar_values(window* w, bool vertical, window_scrollbar_record* s)
{
    frame* f = frame_of(w);
    wlib_scrollbar_values values{1, 1, -1, -1, -1, -1, 0, 0, 0, 0};
    int above = window_top_edge_reserve_height(w), below = window_bottom_edge_reserve_height(w);
    int left = window_left_edge_reserve_width(w, false);
    if (vertical) {
        values.width = window_vscrollbar_pixel_width(w);
        values.height = w->height_px - below - above;
        values.x = f->scrollbars_left ? w->left_px : w->left_px + w->width_px - values.width;
        values.y = w->top_px + above + f->text_area_offset_y;
    } else {
        values.width = w->width_px - window_right_edge_reserve_width(w, false) - left;
        values.height = window_edge_specifier_width(w);
        values.x = w->left_px + left;
        values.y =
            f->text_area_offset_y + w->top_px + (f->scrollbars_top ? 0 : w->height_px - below);
    }
    values.width = std::max(values.width, 1);
    values.height = std::max(values.height, 1);

    s->active = !w->is_minibuffer();
    if (w->is_minibuffer()) {
        values.minimum = values.slider_size = values.slider_position = 1;
        values.maximum = 2;
    } else if (vertical) {
        set_vertical_range(w, &values);
    } else {
        set_horizontal_range(w, &values);
    }
    f->type_ops->scrollbar_update_values_op(w, s, values);
}

// ---- Creating and reusing scrollbars

static window_scrollbar_record* take_scrollbar(window* w, bool vertical,
                                               window_scrollbar_record** pool)
{
    if (window_scrollbar_record* s = *pool) {
        *pool = std::exchange(s->next, nullptr);
        return s;
    }
    auto* s = static_cast<window_scrollbar_record*>(
        checked_malloc_zeroed(sizeof(window_scrollbar_record)));
    frame_of(w)->type_ops->scrollbar_create_op(w, vertical, s);
    return s;
}

static void give_back(window_scrollbar_record** place, window_scrollbar_record** pool)
{
    window_scrollbar_record* s = std::exchange(*place, nullptr);
    s->next = *pool;
    *pool = s;
}

static void refresh_scrollbar(window* w, bool vertical, bool active)
{
    frame* f = frame_of(w);
    window_scrollbar_record** place = vertical ? &w->vertical_scrollbar : &w->horizontal_scrollbar;
    if (!*place)
        return;
    int size = !active    ? 0
               : vertical ? window_vscrollbar_pixel_width(w)
                          : window_edge_specifier_width(w);
    window_scrollbar_record* s = *place;
    s->active = active;
    if (size)
        update_scrollbar_values(w, vertical, s);
    f->type_ops->scrollbar_update_status_op(w, active, size, s);
    if (!active)
        give_back(place, vertical ? &f->vscrollbar_pool : &f->hscrollbar_pool);
}

void refresh_window_scrollbars(window* w, bool active)
{
    frame* f = frame_of(w);
    if (!has_scrollbars(f))
        return;
    ++frame_display_in_progress;
    if (active && !w->vertical_scrollbar)
        w->vertical_scrollbar = take_scrollbar(w, true, &f->vscrollbar_pool);
    if (active && !w->horizontal_scrollbar)
        w->horizontal_scrollbar = take_scrollbar(w, false, &f->hscrollbar_pool);
    refresh_scrollbar(w, true, active);
    refresh_scrollbar(w, false, active);
    --frame_display_in_progress;
}

void release_window_scrollbars(window* w)
{
    frame* f = frame_of(w);
    if (!has_scrollbars(f))
        return;
    auto release = [f](window_scrollbar_record** place, window_scrollbar_record** pool) {
        if (!*place)
            return;
        if (f->type_ops->scrollbar_release_op)
            f->type_ops->scrollbar_release_op(*place);
        give_back(place, pool);
    };
    release(&w->vertical_scrollbar, &f->vscrollbar_pool);
    release(&w->horizontal_scrollbar, &f->hscrollbar_pool);
}

static void free_scrollbars(const frame* f, window_scrollbar_record** place)
{
    while (window_scrollbar_record* s = *place) {
        *place = s->next;
        if (f->type_ops->scrollbar_free_op)
            f->type_ops->scrollbar_free_op(s);
        checked_free(s);
    }
}

void release_frame_scrollbar_pools(frame* f)
{
    if (!has_scrollbars(f))
        return;
    for_each_window(f, [f](window* w) {
        free_scrollbars(f, &w->vertical_scrollbar);
        free_scrollbars(f, &w->horizontal_scrollbar);
    });
    free_scrollbars(f, &f->vscrollbar_pool);
    free_scrollbars(f, &f->hscrollbar_pool);
}

// ---- New devices and frames

static void init_from_resources(device* d, Lisp_Object locale)
{
    if (d->ops->scrollbar_create_op)
        run_device_init_function(symbols.init_scrollbar_from_resources, locale);
}

void init_global_scrollbars(device* d)
{
    init_from_resources(d, shared.global);
}

void init_device_scrollbars(device* d)
{
    init_from_resources(d, to_lisp(d));
}

void setup_frame_scrollbar_state(frame* f)
{
    init_from_resources(device_of(f), to_lisp(f));
}

// ---- Commands

static window* live_window(Lisp_Object x)
{
    if (!is_window(x))
        signal_wrong_type(symbols.windowp, x);
    return resolve_window_or_selected(x);
}

static void set_point(window* w, int position)
{
    if (is_selected_window(w))
        goto_char(box_int(position), w->shown_buffer);
    else
        set_window_point(to_lisp(w), box_int(position));
}

// Move point back to OLD_POINT if the window shows it, otherwise to the nearest line shown.
static void reset_cursor_after_scrollbar_scroll(window* w, int old_point)
{
    if (!is<buffer>(w->shown_buffer))
        return;
    buffer* b = as<buffer>(w->shown_buffer);
    int start = marker_char_pos(as<marker>(w->start_marks[CURRENT_LINES]));
    if (old_point < start) {
        set_point(w, start);
    } else if (line_start_cache_visible(w, start, old_point)) {
        set_point(w, old_point);
    } else {
        move_to_window_line(box_int(-1), to_lisp(w));
        set_point(w, scan_to_newline_quiet(b, unbox_int(window_point(to_lisp(w))), -1));
    }
    note_scrolled_point(w, old_point);
}

static Lisp_Object scroll(Lisp_Object x, Lisp_Object count, int direction)
{
    live_window(x);
    scroll_window_lines(x, count, direction, errb_mode::quiet);
    zquill_region_stays = true;
    return nil;
}

// (scrollbar-line-up WINDOW)
// Scroll WINDOW one line towards the start of its buffer.
static Lisp_Object scrollbar_line_up(Lisp_Object window)
{
    return scroll(window, box_int(1), -1);
}

// (scrollbar-line-down WINDOW)
// Scroll WINDOW one line towards the end of its buffer.
static Lisp_Object scrollbar_line_down(Lisp_Object window)
{
    return scroll(window, box_int(1), 1);
}

// (scrollbar-page-up OBJECT)
// Scroll the window in the car of OBJECT one screenful towards the start of its buffer.
static Lisp_Object scrollbar_page_up(Lisp_Object object)
{
    return scroll(car(object), nil, -1);
}

// (scrollbar-page-down OBJECT)
// Scroll the window in the car of OBJECT one screenful towards the end of its buffer.
static Lisp_Object scrollbar_page_down(Lisp_Object object)
{
    return scroll(car(object), nil, 1);
}

// Show the start or the end of the buffer on line LINE.
static Lisp_Object show_edge(Lisp_Object x, bool at_end, int line)
{
    window* w = live_window(x);
    if (is<buffer>(w->shown_buffer)) {
        int old_point = unbox_int(window_point(to_lisp(w)));
        const buffer* b = as<buffer>(w->shown_buffer);
        set_window_point(x, box_int(at_end ? b->zv_char : b->begv_char));
        recenter(box_int(line), x);
        reset_cursor_after_scrollbar_scroll(w, old_point);
    }
    zquill_region_stays = true;
    return nil;
}

// (scrollbar-to-top WINDOW)
// Show the start of the buffer in WINDOW.
static Lisp_Object scrollbar_to_top(Lisp_Object window)
{
    return show_edge(window, false, 0);
}

// (scrollbar-to-bottom WINDOW)
// Show the end of the buffer in WINDOW.
static Lisp_Object scrollbar_to_bottom(Lisp_Object window)
{
    return show_edge(window, true, -3);
}

// (scrollbar-vertical-drag OBJECT)
// Scroll a window so that it starts with the line of a given position.
// OBJECT is (WINDOW . POSITION).
static Lisp_Object scrollbar_vertical_drag(Lisp_Object object)
{
    window* w = live_window(car(object));
    if (is<buffer>(w->shown_buffer)) {
        int old_point = unbox_int(window_point(to_lisp(w)));
        set_marker(w->scrollbar_point_mark, cdr(object), w->shown_buffer);
        int start = scan_to_newline_quiet(as<buffer>(w->shown_buffer),
                                          marker_char_pos(as<marker>(w->scrollbar_point_mark)), -1);
        set_window_start(to_lisp(w), box_int(start), nil);
        reset_cursor_after_scrollbar_scroll(w, old_point);
    }
    zquill_region_stays = true;
    return nil;
}

// (scrollbar-set-hscroll WINDOW POSITION)
// Scroll WINDOW horizontally to column POSITION; `max' shows the end of the widest line.
static Lisp_Object scrollbar_set_hscroll(Lisp_Object x, Lisp_Object position)
{
    window* w = live_window(x);
    int furthest = w->max_line_chars + 2 - (window_text_width(w, false) - 1);
    int wanted = furthest;
    if (position != shared.max) {
        check_integer(position);
        wanted = std::min(unbox_int(position), furthest);
    }
    wanted = std::clamp(wanted, 0, 32767);
    if (wanted != w->hscroll_cols)
        set_window_hscroll(x, box_int(wanted));
    return nil;
}

// ---- Start-up

constinit primitive scrollbar_primitives[] = {
    {"scrollbar-line-up", scrollbar_line_up},
    {"scrollbar-line-down", scrollbar_line_down},
    {"scrollbar-page-up", scrollbar_page_up},
    {"scrollbar-page-down", scrollbar_page_down},
    {"scrollbar-to-top", scrollbar_to_top},
    {"scrollbar-to-bottom", scrollbar_to_bottom},
    {"scrollbar-vertical-drag", scrollbar_vertical_drag},
    {"scrollbar-set-hscroll", scrollbar_set_hscroll},
};

void register_symbols_scrollbar()
{
    define_symbol_globals(symbols);
    define_primitives(scrollbar_primitives);
}

constinit forwarded_variable scrollbar_variables[] = {
    // The glyph for the mouse pointer over scrollbars.
    {"scrollbar-pointer-glyph", scrollbar_pointer_glyph},
};

constinit forwarded_variable scrollbar_specifiers[] = {
    // The width of vertical scrollbars, in pixels.
    // This is a specifier; use `set-specifier' to change it.
    {"scrollbar-width", value_kind::const_specifier, &scrollbar_width},
    // The height of horizontal scrollbars, in pixels.
    // This is a specifier; use `set-specifier' to change it.
    {"scrollbar-height", value_kind::const_specifier, &scrollbar_height},
};

void register_variables_scrollbar()
{
    scrollbar_pointer_glyph = nil;
    define_forwarded_variables(scrollbar_variables);
    provide(intern_zstring("scrollbar"));
}

static void width_changed(Lisp_Object specifier, frame* f, Lisp_Object old_value)
{
    if (f->type_ops->scrollbar_width_changed_op)
        f->type_ops->scrollbar_width_changed_op(specifier, f, old_value);
}

static void height_changed(Lisp_Object specifier, frame* f, Lisp_Object old_value)
{
    if (f->type_ops->scrollbar_height_changed_op)
        f->type_ops->scrollbar_height_changed_op(specifier, f, old_value);
}

static void pointer_changed(Lisp_Object, window* w, Lisp_Object)
{
    const frame* f = frame_of(w);
    if (f->created && f->type_ops->scrollbar_pointer_changed_op)
        f->type_ops->scrollbar_pointer_changed_op(w);
}

void register_late_variables_scrollbar()
{
    define_forwarded_variables(scrollbar_specifiers);
    Lisp_Object natnum = intern_zstring("natnum");
    scrollbar_width =
        make_cached_specifier(natnum, box_int(15),
                              {window_value::scrollbar_width, window_cached_spec_changed,
                               frame_value::scrollbar_width, width_changed});
    scrollbar_height =
        make_cached_specifier(natnum, box_int(15),
                              {window_value::scrollbar_height, window_cached_spec_changed,
                               frame_value::scrollbar_height, height_changed});
}

void late_setup_scrollbar()
{
    scrollbar_pointer_glyph = make_glyph_internal(shared.pointer);
    register_specifier_cache_slots(as<glyph>(scrollbar_pointer_glyph)->image_specifier,
                                   {window_value::scrollbar_pointer_glyph, pointer_changed});
}
