// The window record, selecting windows, and showing buffers in them.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/shared_symbols.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "display/toolbar.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>

int window_select_counter;
int window_min_height, window_min_width;

static constinit struct {
    symbol_global windowp{"windowp"}, window_live_p{"window-live-p"};
} symbols;

// ---- The record type

static Lisp_Object mark_window(Lisp_Object x, mark_function mark)
{
    window* w = as<window>(x);
    for (Lisp_Object field :
         {w->owner_frame, w->minibuffer_p, w->next_sibling, w->prev_sibling, w->first_hchild,
          w->first_vchild, w->shown_buffer, w->scrollbar_point_mark, w->seen_point_mark,
          w->seen_start_mark, w->dedicated_to, w->end_trigger})
        mark(field);
    for (const per_kind<Lisp_Object>* marks : {&w->start_marks, &w->point_marks})
        for (Lisp_Object m : marks->values)
            mark(m);
    for (Lisp_Object value : w->cached.values)
        mark(value);
    if (w->face_cache)
        mark_face_cache(w->face_cache, mark);
    if (w->glyph_cache)
        mark_glyph_cache(w->glyph_cache, mark);
    for (const screen_lines* lines : w->lines)
        mark_screen_lines(lines, mark);
    return w->parent_win;
}

static void print_window(Lisp_Object x, Lisp_Object target, bool)
{
    const window* w = as<window>(x);
    refuse_to_print_readably("window", w);
    print_c_text("#<window", target);
    if (is<buffer>(w->shown_buffer)) {
        print_c_text(" on ", target);
        print_object(as<buffer>(w->shown_buffer)->name, target, true);
    }
    print_end_with_id(w, target);
}

void free_window_caches(window* w)
{
    if (w->start_line_cache)
        dynarr_destroy(w->start_line_cache);
    if (w->face_cache)
        free_face_cache(w->face_cache);
    if (w->glyph_cache)
        dynarr_destroy(w->glyph_cache);
    w->start_line_cache = nullptr;
    w->face_cache = nullptr;
    w->glyph_cache = nullptr;
    for (screen_lines*& lines : w->lines) {
        free_screen_lines(lines);
        lines = nullptr;
    }
}

static void finalize_window(void* record, bool for_disksave)
{
    if (!for_disksave)
        free_window_caches(static_cast<window*>(record));
}

constinit record_type_pair window::type{{.type_name = "window",
                                         .mark_method = mark_window,
                                         .print_method = print_window,
                                         .finalize_method = finalize_window,
                                         .fixed_size = sizeof(window)}};

void make_window_caches(window* w)
{
    w->face_cache = dynarr_create<face_cache_element>();
    w->glyph_cache = dynarr_create<glyph_cache_entry>();
    w->start_line_cache = dynarr_create<line_start_cache_entry>();
    for (screen_lines*& lines : w->lines)
        lines = dynarr_create<screen_line>();
    w->drawn_buffer = 0;
    w->vertical_scrollbar = w->horizontal_scrollbar = nullptr;
}

Lisp_Object allocate_window_record()
{
    window* w = new_lcrecord_of<window>();
    for (Lisp_Object* field :
         {&w->owner_frame, &w->minibuffer_p, &w->next_sibling, &w->prev_sibling, &w->first_hchild,
          &w->first_vchild, &w->parent_win, &w->shown_buffer, &w->dedicated_to, &w->end_trigger})
        *field = nil;
    std::fill_n(w->cached.values, int(window_value::count), nil);
    for (per_kind<Lisp_Object>* marks : {&w->start_marks, &w->point_marks})
        for (Lisp_Object& m : marks->values)
            m = make_marker();
    for (Lisp_Object* m : {&w->scrollbar_point_mark, &w->seen_point_mark, &w->seen_start_mark})
        *m = make_marker();
    make_window_caches(w);
    w->flags.regenerate = w->flags.redraw = true;
    return to_lisp(w);
}

// ---- Arguments

bool is_selected_window(window* w)
{
    return selected_window_or_nil() == to_lisp(w);
}

Lisp_Object selected_window_or_nil()
{
    Lisp_Object frame = selected_frame();
    return frame == nil ? nil : as<::frame>(frame)->selected_win;
}

window* window_argument(Lisp_Object x)
{
    if (x == nil)
        x = selected_frame_or_error()->selected_win;
    if (!is_window(x))
        signal_wrong_type(symbols.windowp, x);
    return as<window>(x);
}

window* resolve_window_or_selected(Lisp_Object x)
{
    window* w = window_argument(x);
    if (!w->live())
        signal_wrong_type(symbols.window_live_p, x);
    return w;
}

// ---- Marks for redisplay

void window_cached_spec_changed(Lisp_Object, window* w, Lisp_Object)
{
    clear_line_start_cache(w);
    mark_window_for_regeneration(w);
}

void window_modeline_spec_changed(Lisp_Object, window* w, Lisp_Object)
{
    w->flags.redraw = true;
    mark_window_for_regeneration(w);
}

void mark_window_for_regeneration(window* w)
{
    w->flags.regenerate = true;
    mark_frame_changed(frame_of(w), change_kind::windows);
}

void reset_window_ticks(window* w)
{
    w->seen_modify_tick = w->seen_face_tick = 0;
}

// ---- Accessors

// (windowp OBJECT)
// Return t if OBJECT is a window, even a deleted one.
static Lisp_Object windowp(Lisp_Object x)
{
    return box_bool(is_window(x));
}

// (window-live-p OBJECT)
// Return t if OBJECT is a window that has not been deleted.
static Lisp_Object window_live_p(Lisp_Object x)
{
    return box_bool(is_window(x) && as<window>(x)->live());
}

// (selected-window &optional DEVICE)
// Return the selected window of DEVICE, by default the selected device.
// If DEVICE is a frame, return the selected window of that frame. If DEVICE is nil
// and there is no selected frame, return nil.
Lisp_Object selected_window(Lisp_Object device)
{
    if (device == nil && selected_frame() == nil)
        return nil;
    return resolve_frame_device_or_console_arg(device)->selected_win;
}

// (minibuffer-window &optional FRAME)
// Return the window that FRAME, by default the selected one, uses for the minibuffer.
static Lisp_Object minibuffer_window(Lisp_Object frame)
{
    return resolve_frame_device_or_console_arg(frame)->minibuf_win;
}

// (window-minibuffer-p WINDOW)
// Return t if WINDOW is a minibuffer window.
static Lisp_Object window_minibuffer_p(Lisp_Object window)
{
    return box_bool(resolve_window_or_selected(window)->is_minibuffer());
}

template <Lisp_Object window::* field> static Lisp_Object window_field(Lisp_Object window)
{
    return resolve_window_or_selected(window)->*field;
}
template <int32_t window::* field> static Lisp_Object window_number(Lisp_Object window)
{
    return box_int(resolve_window_or_selected(window)->*field);
}

// (window-height &optional WINDOW)
// Return the height of WINDOW in lines, including its modeline.
static Lisp_Object window_height(Lisp_Object window)
{
    return box_int(window_line_count(resolve_window_or_selected(window), true));
}

// (window-displayed-height &optional WINDOW)
// Return the number of lines of text that fit into WINDOW.
static Lisp_Object window_displayed_height(Lisp_Object window)
{
    return box_int(window_displayed_lines(resolve_window_or_selected(window)));
}

// (window-width &optional WINDOW)
// Return the width of the text area of WINDOW, in columns.
static Lisp_Object window_width(Lisp_Object window)
{
    return box_int(window_text_width(resolve_window_or_selected(window), false));
}

// (window-left-margin-pixel-width &optional WINDOW)
// Return the width of the left margin of WINDOW in pixels.
static Lisp_Object left_margin_pixel_width(Lisp_Object window)
{
    return box_int(window_left_margin_pixel_width(resolve_window_or_selected(window)));
}

// (window-right-margin-pixel-width &optional WINDOW)
// Return the width of the right margin of WINDOW in pixels.
static Lisp_Object right_margin_pixel_width(Lisp_Object window)
{
    return box_int(window_right_margin_pixel_width(resolve_window_or_selected(window)));
}

int shown_toolbar_size(window* w, toolbar_position side)
{
    int position = int(side);
    Lisp_Object size = w->cached[int(window_value::top_toolbar_height) + position];
    bool shown = frame_of(w)->has_toolbars() &&
                 w->cached[int(window_value::top_toolbar) + position] != nil &&
                 w->cached[int(window_value::top_toolbar_visible_p) + position] != nil;
    return shown && is_integer(size) ? std::max(unbox_int(size), 0) : 0;
}

// (window-pixel-edges &optional WINDOW)
// Return a list (LEFT TOP RIGHT BOTTOM) of the edges of WINDOW in pixels.
// They are relative to the text area of its frame. RIGHT and BOTTOM are one past
// the last pixel.
static Lisp_Object window_pixel_edges(Lisp_Object window)
{
    ::window* w = resolve_window_or_selected(window);
    frame* f = frame_of(w);
    int left = w->left_px - f->border_px - f->toolbar_px[int(toolbar_position::left)];
    int top = w->top_px - f->border_px - f->toolbar_px[int(toolbar_position::top)];
    return list_of_four(box_int(left), box_int(top), box_int(left + w->width_px),
                        box_int(top + w->height_px));
}

// (window-dedicated-p WINDOW)
// Return t if WINDOW is dedicated to its buffer.
static Lisp_Object window_dedicated_p(Lisp_Object window)
{
    return resolve_window_or_selected(window)->dedicated_to;
}

// (set-window-dedicated-p WINDOW ARG)
// If ARG is non-nil, dedicate WINDOW to its buffer, so that it shows no other buffer.
// Return t if WINDOW is now dedicated, else nil.
static Lisp_Object set_window_dedicated_p(Lisp_Object window, Lisp_Object dedicated)
{
    return resolve_window_or_selected(window)->dedicated_to = box_bool(dedicated != nil);
}

// ---- Selecting a window

// (select-window WINDOW)
// Select WINDOW, its frame and their device.
// Unless WINDOW was selected already, its buffer becomes current.
Lisp_Object select_window(Lisp_Object window)
{
    Lisp_Object old_window = selected_window_or_nil();
    ::window* w = resolve_window_or_selected(window);
    window = to_lisp(w);
    if (!w->is_leaf())
        signal_error_formatted("Trying to select non-leaf window");
    w->use_stamp = box_int(++window_select_counter);
    if (window == old_window)
        return window;

    if (old_window != nil && as<::window>(old_window)->live()) {
        ::window* old = as<::window>(old_window);
        if (is<buffer>(old->shown_buffer) && as<buffer>(old->shown_buffer)->live())
            set_marker(old->point_marks[CURRENT_LINES],
                       box_int(as<buffer>(old->shown_buffer)->point_char), old->shown_buffer);
        mark_window_for_regeneration(old);
    }
    set_frame_selected_window_raw(frame_of(w), window);
    select_frame_record(w->owner_frame);
    record_buffer(w->shown_buffer);
    set_buffer(w->shown_buffer);
    // While a window is selected, its point is kept in its buffer.
    buffer* b = current_buffer_record;
    move_buffer_point(b, window_point_position(w));
    mark_window_for_regeneration(w);
    return window;
}

// ---- Showing a buffer

int point_of(window* w)
{
    return is_selected_window(w) ? as<buffer>(w->shown_buffer)->point_char
                                 : window_point_position(w);
}

int window_point_position(window* w)
{
    const buffer* b = as<buffer>(w->shown_buffer);
    return std::clamp(marker_char_pos(as<marker>(w->point_marks[CURRENT_LINES])), b->begv_char,
                      b->zv_char);
}

void release_window_buffer(window* w)
{
    buffer* b = as<buffer>(w->shown_buffer);
    lisp_assert(as<marker>(w->point_marks[CURRENT_LINES])->owner == b);
    b->window_start_memo = marker_char_pos(as<marker>(w->start_marks[CURRENT_LINES]));
    Lisp_Object selected = selected_window_or_nil();
    if (selected == nil || as<window>(selected)->shown_buffer != w->shown_buffer)
        move_buffer_point(b, window_point_position(w));
}

static void start_showing(window* w, Lisp_Object buffer)
{
    const ::buffer* b = as<::buffer>(buffer);
    w->shown_buffer = buffer;
    w->end_pos[CURRENT_LINES] = 0;
    w->hscroll_cols = 0;
    set_marker(w->point_marks[CURRENT_LINES], box_int(b->point_char), buffer);
    place_marker(w->start_marks[CURRENT_LINES], box_int(b->window_start_memo), buffer, true);
    set_marker(w->scrollbar_point_mark, w->start_marks[CURRENT_LINES], buffer);
    w->flags.force_start = w->flags.start_at_bol = false;
    reset_window_ticks(w);
}

// (set-window-buffer WINDOW BUFFER)
// Make WINDOW show BUFFER, a buffer or its name.
Lisp_Object set_window_buffer(Lisp_Object window, Lisp_Object buffer_or_name)
{
    ::window* w = resolve_window_or_selected(window);
    Lisp_Object buffer = get_buffer(buffer_or_name);
    if (!is<::buffer>(buffer))
        signal_wrong_type(predicates.bufferp, buffer_or_name);
    if (!as<::buffer>(buffer)->live())
        signal_error_formatted("Attempt to display deleted buffer");
    if (w->shown_buffer == nil)
        signal_error_formatted("Window is deleted");
    if (w->shown_buffer != t) {
        if (w->dedicated_to != nil && w->shown_buffer != buffer)
            signal_error_formatted("Window is dedicated to buffer %s",
                                   as_string(as<::buffer>(w->shown_buffer)->name).data);
        release_window_buffer(w);
    }
    start_showing(w, buffer);
    mark_window_for_regeneration(w);
    recompute_window_specifier_caches(w); // the buffer may have specifications of its own
    if (is_selected_window(w))
        set_buffer(buffer);
    return nil;
}

// ---- Start-up

constinit primitive window_primitives[] = {
    {"windowp", windowp},
    {"window-live-p", window_live_p},
    {"selected-window", selected_window, required(0)},
    {"minibuffer-window", minibuffer_window, required(0)},
    {"window-minibuffer-p", window_minibuffer_p},
    // (window-first-hchild WINDOW)
    // Return the leftmost child of WINDOW if it is divided into windows side by side, else nil.
    {"window-first-hchild", window_field<&window::first_hchild>},
    // (window-first-vchild WINDOW)
    // Return the topmost child of WINDOW if it is divided into windows above each other, else nil.
    {"window-first-vchild", window_field<&window::first_vchild>},
    // (window-next-child WINDOW)
    // Return the window after WINDOW in the same combination, or nil.
    {"window-next-child", window_field<&window::next_sibling>},
    // (window-previous-child WINDOW)
    // Return the window before WINDOW in the same combination, or nil.
    {"window-previous-child", window_field<&window::prev_sibling>},
    // (window-parent WINDOW)
    // Return the combination that contains WINDOW, or nil.
    {"window-parent", window_field<&window::parent_win>},
    // (window-buffer &optional WINDOW)
    // Return the buffer that WINDOW shows, or nil if it is divided into other windows.
    {"window-buffer", window_field<&window::shown_buffer>, required(0)},
    // (window-frame &optional WINDOW)
    // Return the frame that WINDOW is on.
    {"window-frame", window_field<&window::owner_frame>, required(0)},
    {"window-height", window_height, required(0)},
    {"window-displayed-height", window_displayed_height, required(0)},
    // (window-pixel-height &optional WINDOW)
    // Return the height of WINDOW in pixels, including its modeline and scrollbar.
    {"window-pixel-height", window_number<&window::height_px>, required(0)},
    {"window-width", window_width, required(0)},
    // (window-pixel-width &optional WINDOW)
    // Return the width of WINDOW in pixels, including its scrollbar or divider.
    {"window-pixel-width", window_number<&window::width_px>, required(0)},
    // (window-hscroll &optional WINDOW)
    // Return how many columns the text of WINDOW is scrolled to the left.
    {"window-hscroll", window_number<&window::hscroll_cols>, required(0)},
    {"window-left-margin-pixel-width", left_margin_pixel_width, required(0)},
    {"window-right-margin-pixel-width", right_margin_pixel_width, required(0)},
    {"window-pixel-edges", window_pixel_edges, required(0)},
    {"window-dedicated-p", window_dedicated_p},
    {"set-window-dedicated-p", set_window_dedicated_p},
    {"select-window", select_window},
    {"set-window-buffer", set_window_buffer},
};

constinit forwarded_variable window_variables[] = {
    // *The smallest height of a window in lines, including its modeline.
    {"window-min-height", window_min_height},
    // *The smallest width of a window in columns.
    {"window-min-width", window_min_width},
};

void register_symbols_window()
{
    define_symbol_globals(symbols);
    define_primitives(window_primitives);
    define_window_tree_primitives();
    define_window_size_primitives();
    define_window_edge_primitives();
    define_scrolling_primitives();
    define_window_configuration_primitives();
    define_window_walk_primitives();
}

void register_variables_window()
{
    window_min_height = 4;
    window_min_width = 10;
    window_select_counter = 0;
    define_forwarded_variables(window_variables);
    define_scrolling_variables();
    define_window_walk_variables();
    define_window_configuration_lists();
}

static Lisp_Object modeline_shadow_thickness, has_modeline_p;

constinit forwarded_variable window_specifiers[] = {
    // The thickness of the shadow around modelines, in pixels.
    // A negative value makes modelines look sunken. This is a specifier; use
    // `set-specifier' to change it.
    {"modeline-shadow-thickness", value_kind::const_specifier, &modeline_shadow_thickness},
    // Non-nil means a window has a modeline.
    // This is a specifier; use `set-specifier' to change it.
    {"has-modeline-p", value_kind::const_specifier, &has_modeline_p},
};

void register_late_variables_window()
{
    define_forwarded_variables(window_specifiers);
    modeline_shadow_thickness = make_cached_specifier(
        shared.integer, box_int(0),
        {window_value::modeline_shadow_thickness, window_modeline_spec_changed});
    add_spec_to_specifier(modeline_shadow_thickness, box_int(2), nil, nil, nil);
    has_modeline_p = make_cached_specifier(
        shared.boolean, t, {window_value::has_modeline_p, window_cached_spec_changed});
}
