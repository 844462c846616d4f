// Snapshots of a frame's windows. Restoring one reuses its window objects, even deleted ones.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/bindings.hpp"
#include "lisp/eval.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <array>
#include <tuple>

// PARENT and PREVIOUS are indices of earlier entries, or -1.
struct saved_window_entry {
    Lisp_Object window, buffer;
    Lisp_Object start, point, scrollbar_point, mark; // markers, or nil without a buffer
    int32_t left, top, width, height, hscroll;
    int32_t parent, previous;
    Lisp_Object dedicated;
    bool start_at_bol;
};

struct window_configuration : lcrecord_head {
    int32_t frame_cols, frame_rows;
    Lisp_Object selected, current_buffer, minibuffer_scroll, root;
    int32_t min_width, min_height;
    int32_t count;
    saved_window_entry entries[];
    static record_type_pair type;

    frame* of_frame() const { return frame_of(as<window>(entries[0].window)); }
};

static constinit struct {
    symbol_global window_configuration_p{"window-configuration-p"};
} symbols;

// ---- The record type

static size_t configuration_size(int count)
{
    return sizeof(window_configuration) + size_t(count) * sizeof(saved_window_entry);
}

static int size_of_configuration(const void* record)
{
    return int(configuration_size(static_cast<const window_configuration*>(record)->count));
}

static Lisp_Object mark_configuration(Lisp_Object x, mark_function mark)
{
    const window_configuration* c = as<window_configuration>(x);
    for (const saved_window_entry* e = c->entries; e < c->entries + c->count; ++e)
        for (Lisp_Object field :
             {e->window, e->buffer, e->start, e->point, e->scrollbar_point, e->mark, e->dedicated})
            mark(field);
    mark(c->selected);
    mark(c->current_buffer);
    mark(c->minibuffer_scroll);
    return c->root;
}

static void print_configuration(Lisp_Object x, Lisp_Object target, bool)
{
    refuse_to_print_readably("window-configuration", as<window_configuration>(x));
    print_c_text("#<window-configuration", target);
    print_end_with_id(as<window_configuration>(x), target);
}

static bool saved_entry_equal(const saved_window_entry& a, const saved_window_entry& b)
{
    auto numbers = [](const saved_window_entry& e) {
        return std::tie(e.left, e.top, e.width, e.height, e.hscroll, e.parent, e.previous,
                        e.start_at_bol);
    };
    return a.window == b.window && a.buffer == b.buffer && a.dedicated == b.dedicated &&
           numbers(a) == numbers(b) && equal_recursive(a.start, b.start, 0) &&
           equal_recursive(a.point, b.point, 0) &&
           equal_recursive(a.scrollbar_point, b.scrollbar_point, 0) &&
           equal_recursive(a.mark, b.mark, 0);
}

static bool window_configuration_equal(Lisp_Object x, Lisp_Object y, int)
{
    const window_configuration *a = as<window_configuration>(x), *b = as<window_configuration>(y);
    return a == b || (a->count == b->count && a->selected == b->selected &&
                      a->current_buffer == b->current_buffer && a->root == b->root &&
                      a->minibuffer_scroll == b->minibuffer_scroll &&
                      a->frame_cols == b->frame_cols && a->frame_rows == b->frame_rows &&
                      std::equal(a->entries, a->entries + a->count, b->entries, saved_entry_equal));
}

static uint32_t hash_configuration(Lisp_Object x, int)
{
    const window_configuration* c = as<window_configuration>(x);
    return c->root.word * 65599 + c->selected.word + uint32_t(c->count);
}

constinit record_type_pair window_configuration::type{{.type_name = "window-configuration",
                                                       .mark_method = mark_configuration,
                                                       .print_method = print_configuration,
                                                       .equal_method = window_configuration_equal,
                                                       .hash_method = hash_configuration,
                                                       .size_method = size_of_configuration}};

// ---- Free lists of records, because every `save-window-excursion' needs one

constexpr int free_list_count = 10;
static Lisp_Object window_config_free_lists[free_list_count]; // for 1, 2, ... windows

static Lisp_Object new_configuration(int count)
{
    Lisp_Object x =
        count <= free_list_count
            ? alloc_from_lcrecord_list(window_config_free_lists[count - 1])
            : to_lisp(new_lcrecord(configuration_size(count), window_configuration::type));
    as<window_configuration>(x)->count = count;
    return x;
}

static Lisp_Object release_window_configuration(Lisp_Object x)
{
    window_configuration* c = as<window_configuration>(x);
    for (saved_window_entry* e = c->entries; e < c->entries + c->count; ++e)
        for (Lisp_Object* m : {&e->point, &e->start, &e->scrollbar_point, &e->mark}) {
            if (is_marker(*m))
                release_marker(as<marker>(*m));
            *m = nil;
        }
    if (c->count <= free_list_count)
        free_to_lcrecord_list(window_config_free_lists[c->count - 1], x);
    return nil;
}

// ---- Taking a snapshot

static int count_window_tree(Lisp_Object window)
{
    int count = 0;
    for (; window != nil; window = as<::window>(window)->next_sibling)
        count += 1 + count_window_tree(as<::window>(window)->first_vchild) +
                 count_window_tree(as<::window>(window)->first_hchild);
    return count;
}

static void save_buffer_state(saved_window_entry& entry, window* w)
{
    entry.start = entry.point = entry.scrollbar_point = entry.mark = nil;
    entry.start_at_bol = false;
    if (!is<buffer>(w->shown_buffer))
        return;
    const buffer* b = as<buffer>(w->shown_buffer);
    if (is_selected_window(w))
        entry.point = set_marker(transient_marker(), box_int(b->point_char), w->shown_buffer);
    else
        entry.point = copy_marker_transient(w->point_marks[CURRENT_LINES], nil);
    entry.start = copy_marker_transient(w->start_marks[CURRENT_LINES], nil);
    entry.scrollbar_point = copy_marker_transient(w->scrollbar_point_mark, nil);
    entry.mark = copy_marker_transient(b->mark, nil);
    entry.start_at_bol = w->flags.start_at_bol;
}

// Save WINDOW, its later siblings and all their children in the entries from INDEX on. Return the next free index.
static int save_window_entries(window_configuration* c, Lisp_Object window, int parent, int index)
{
    for (int previous = -1; window != nil; window = as<::window>(window)->next_sibling) {
        ::window* w = as<::window>(window);
        saved_window_entry& entry = c->entries[index];
        entry.window = window;
        entry.buffer = w->shown_buffer;
        entry.left = w->left_px;
        entry.top = w->top_px;
        entry.width = w->width_px;
        entry.height = w->height_px;
        entry.hscroll = w->hscroll_cols;
        entry.parent = parent;
        entry.previous = previous;
        entry.dedicated = w->dedicated_to;
        save_buffer_state(entry, w);
        previous = index++;
        index = save_window_entries(c, w->first_vchild, previous, index);
        index = save_window_entries(c, w->first_hchild, previous, index);
    }
    return index;
}

// (current-window-configuration &optional FRAME)
// Return a snapshot of the windows of FRAME, by default the selected one.
// `set-window-configuration' restores it: the layout, the buffers and positions
// that are shown, and the selected window.
Lisp_Object current_window_configuration(Lisp_Object frame)
{
    const ::frame* f = resolve_frame_arg(frame);
    Lisp_Object x = new_configuration(count_window_tree(f->root_win));
    window_configuration* c = as<window_configuration>(x);
    c->frame_cols = f->cols;
    c->frame_rows = f->rows;
    c->selected = f->selected_win;
    c->current_buffer = buffer_to_lisp(current_buffer_record);
    c->minibuffer_scroll = minibuffer_scroll_window;
    c->root = f->root_win;
    c->min_width = window_min_width;
    c->min_height = window_min_height;
    save_window_entries(c, f->root_win, -1, 0);
    return x;
}

// ---- Restoring a snapshot

static void restore_variables(const window_configuration* c)
{
    window_min_height = c->min_height;
    window_min_width = c->min_width;
    minibuffer_scroll_window = c->minibuffer_scroll;
}

static void mark_window_subtree_for_config(Lisp_Object window)
{
    for (; window != nil; window = as<::window>(window)->next_sibling) {
        ::window* w = as<::window>(window);
        w->flags.configuration_mark = true;
        mark_window_subtree_for_config(w->first_vchild);
        mark_window_subtree_for_config(w->first_hchild);
    }
}

static void revive_window(window* w)
{
    w->flags.dead = false;
    if (w->start_line_cache)
        return;
    make_window_caches(w);
    reset_face_cache(w);
}

static void restore_links(const window_configuration* c, const saved_window_entry& entry)
{
    window* w = as<window>(entry.window);
    w->next_sibling = w->prev_sibling = w->parent_win = nil;
    if (entry.previous >= 0) {
        w->prev_sibling = c->entries[entry.previous].window;
        as<window>(w->prev_sibling)->next_sibling = entry.window;
    }
    if (entry.parent < 0)
        return;
    w->parent_win = c->entries[entry.parent].window;
    if (entry.previous >= 0)
        return;
    window* parent = as<window>(w->parent_win);
    bool vertical = entry.width == c->entries[entry.parent].width;
    parent->first_vchild = vertical ? entry.window : nil;
    parent->first_hchild = vertical ? nil : entry.window;
}

static void show_saved_buffer(const saved_window_entry& entry, Lisp_Object next_current)
{
    window* w = as<window>(entry.window);
    buffer* b = as<buffer>(entry.buffer);
    w->shown_buffer = entry.buffer;
    w->flags.start_at_bol = entry.start_at_bol;
    place_marker(w->start_marks[CURRENT_LINES], entry.start, entry.buffer, true);
    place_marker(w->point_marks[CURRENT_LINES], entry.point, entry.buffer, true);
    place_marker(w->scrollbar_point_mark, entry.scrollbar_point, entry.buffer, true);
    set_marker(b->mark, entry.mark, entry.buffer);
    if (b == current_buffer_record && entry.buffer != next_current)
        move_buffer_point(b, window_point_position(w));
}

static void show_something_live(window* w)
{
    bool had_buffer = is<buffer>(w->shown_buffer) && as<buffer>(w->shown_buffer)->live();
    if (!had_buffer)
        w->shown_buffer = get_buffer_create(string_from_zstring("*scratch*"));
    auto place = [&](Lisp_Object m, int position) {
        if (!had_buffer || !as<marker>(m)->owner)
            place_marker(m, box_int(position), w->shown_buffer, true);
    };
    place(w->start_marks[CURRENT_LINES], 0);
    place(w->point_marks[CURRENT_LINES], had_buffer ? as<buffer>(w->shown_buffer)->point_char : 0);
    place(w->scrollbar_point_mark, 0);
    w->flags.start_at_bol = true;
}

static void restore_window(const window_configuration* c, const saved_window_entry& entry,
                           Lisp_Object next_current)
{
    window* w = as<window>(entry.window);
    revive_window(w);
    restore_links(c, entry);
    bool was_shown = w->flags.configuration_mark;
    bool keeps_place = w->left_px == entry.left && w->top_px == entry.top &&
                       w->width_px == entry.width && w->height_px == entry.height;
    if (was_shown)
        mark_window_for_regeneration(w);
    if (!was_shown || !keeps_place) // the dividers must be drawn again
        mark_frame_changed(frame_of(w), change_kind::window_tree);
    w->left_px = entry.left;
    w->top_px = entry.top;
    w->width_px = entry.width;
    w->height_px = entry.height;
    w->hscroll_cols = entry.hscroll;
    w->dedicated_to = entry.dedicated;
    reset_window_ticks(w);
    w->flags.configuration_mark = false;

    if (w->is_minibuffer()) // it keeps showing its current question
        return;
    if (entry.buffer == nil)
        w->shown_buffer = nil;
    else if (as<buffer>(entry.buffer)->live())
        show_saved_buffer(entry, next_current);
    else
        show_something_live(w);
}

// Keep a minibuffer that the frame got after the snapshot. Return true if there is one: the other
// windows must make room for it.
static bool keep_new_minibuffer(frame* f)
{
    window* minibuffer = f->has_minibuffer ? as<window>(f->minibuf_win) : nullptr;
    if (!minibuffer || !minibuffer->flags.configuration_mark)
        return false;
    minibuffer->flags.configuration_mark = false;
    minibuffer->prev_sibling = f->root_win;
    as<window>(f->root_win)->next_sibling = f->minibuf_win;
    return true;
}

// The area of all windows, in pixels. It changes with the font, the scrollbars and the borders,
// even if the size in characters is the same.
static std::array<int, 4> place_of_windows(const frame* f)
{
    const window* root = as<window>(f->root_win);
    bool has_more = f->has_minibuffer && !f->minibuffer_only();
    int minibuffer_height = has_more ? as<window>(f->minibuf_win)->height_px : 0;
    return {root->left_px, root->top_px, root->width_px, root->height_px + minibuffer_height};
}

static void select_saved_window(const window_configuration* c, frame* f, Lisp_Object next_current)
{
    Lisp_Object wanted = c->selected;
    if (selected_frame() != to_lisp(f)) {
        set_frame_selected_window_raw(f, wanted);
        return;
    }
    if (as<window>(wanted)->is_minibuffer() && !question_in(wanted))
        wanted = next_window(wanted, nil, nil, nil);
    // select_window changes point in the window that was selected before. Set it back afterwards.
    window* left = as<window>(f->selected_win);
    int point = is<buffer>(left->shown_buffer) ? window_point_position(left) : 0;
    select_window(wanted);
    if (point && !left->is_minibuffer() && f->selected_win != to_lisp(left))
        set_marker(left->point_marks[CURRENT_LINES], box_int(point), left->shown_buffer);
    set_buffer(next_current != nil ? next_current : as<window>(f->selected_win)->shown_buffer);
}

// Delete the windows of OLD that are still marked: they are not in the restored tree.
static void bury_unrestored_windows(const window_configuration* old)
{
    for (const saved_window_entry* e = old->entries; e < old->entries + old->count; ++e) {
        window* w = as<window>(e->window);
        if (w->flags.configuration_mark) {
            w->flags.configuration_mark = false;
            bury_window(w);
        }
    }
}

static Lisp_Object end_restoration(Lisp_Object both) // (RESTORED . OLD)
{
    const window_configuration* c = as<window_configuration>(car_of(both));
    restore_variables(c);
    bury_unrestored_windows(as<window_configuration>(cdr_of(both)));
    for (const saved_window_entry* e = c->entries; e < c->entries + c->count; ++e)
        if (as<window>(e->window)->live())
            recompute_window_specifier_caches(as<window>(e->window));
    forget_deleted_last_window(c->of_frame());
    return nil;
}

// (set-window-configuration CONFIGURATION)
// Restore the windows to the state that CONFIGURATION describes.
// CONFIGURATION comes from `current-window-configuration'. If its frame is selected,
// the buffer that was current when CONFIGURATION was made becomes current again.
// Point does not move in this buffer if the selected window stays the same.
Lisp_Object set_window_configuration(Lisp_Object configuration)
{
    if (!is<window_configuration>(configuration))
        signal_wrong_type(symbols.window_configuration_p, configuration);
    const window_configuration* c = as<window_configuration>(configuration);
    frame* f = c->of_frame();
    if (!f->live()) {
        restore_variables(c);
        return nil;
    }
    Lisp_Object next_current = is_killed_buffer(c->current_buffer) ? nil : c->current_buffer;
    Lisp_Object old = current_window_configuration(to_lisp(f));
    if (window_configuration_equal(old, configuration, 0))
        return release_window_configuration(old);

    int depth = binding_depth();
    begin_no_quit_check();
    push_unwind_handler(release_window_configuration, old);
    mark_window_subtree_for_config(f->root_win);
    // The frame takes the snapshot's size only while its windows are restored. Afterwards, it returns to its present
    // size, or takes the size that is pending.
    int rows = f->size_change_pending ? f->pending_rows : f->rows;
    int cols = f->size_change_pending ? f->pending_cols : f->cols;
    auto place = place_of_windows(f);
    if (f->rows != c->frame_rows || f->cols != c->frame_cols)
        request_frame_size(f, c->frame_rows, c->frame_cols, false);
    for (const saved_window_entry* e = c->entries; e < c->entries + c->count; ++e)
        restore_window(c, *e, next_current);
    f->root_win = c->root;
    // restore_window() clears the mark. A window that still has it is not in CONFIGURATION, and will be deleted.
    if (as<window>(f->last_nonmini_win)->flags.configuration_mark)
        f->last_nonmini_win = frame_first_leaf(f);
    push_unwind_handler(end_restoration, cons(configuration, old));
    window_min_height = window_min_width = 1;
    bool new_minibuffer = keep_new_minibuffer(f);
    select_saved_window(c, f, next_current);
    // If there is little room, request_frame_size deletes windows, except the selected one. So select first.
    if (new_minibuffer || rows != f->rows || cols != f->cols || place != place_of_windows(f))
        request_frame_size(f, rows, cols, false);
    return unwind_to_depth(depth);
}

Lisp_Object restore_configuration_unwind(Lisp_Object configuration)
{
    set_window_configuration(configuration);
    return release_window_configuration(configuration);
}

// (save-window-excursion BODY...)
// Evaluate BODY, then restore the windows of the selected frame.
// Return the value of the last form.
static Lisp_Object save_window_excursion(Lisp_Object body)
{
    int depth = binding_depth();
    push_unwind_handler(restore_configuration_unwind, current_window_configuration(nil));
    return unwind_to_depth(depth, progn(body));
}

// (window-configuration-p OBJECT)
// Return t if OBJECT is a window configuration.
static Lisp_Object window_configuration_p(Lisp_Object x)
{
    return box_bool(is<window_configuration>(x));
}

// ---- Start-up

constinit primitive window_configuration_primitives[] = {
    {"current-window-configuration", current_window_configuration, required(0)},
    {"set-window-configuration", set_window_configuration},
    {"save-window-excursion", save_window_excursion, special_form(0)},
    {"window-configuration-p", window_configuration_p},
};

void define_window_configuration_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(window_configuration_primitives);
}

void define_window_configuration_lists()
{
    for (int i = 0; i < free_list_count; ++i) {
        window_config_free_lists[i] =
            new_lcrecord_list(configuration_size(i + 1), window_configuration::type);
        register_static_root(&window_config_free_lists[i]);
    }
}
