// Splits and deletes windows.
//
// A window with children is called a combination. It has at least two children; the first is at its top or left.
// If the frame has a minibuffer window of its own, that window is the next sibling of the root window.

#include "core/errors.hpp"
#include "core/lists.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/scrollbar.hpp"
#include "display/start_up_steps.hpp"
#include "text/marker.hpp"

#include <algorithm>
#include <cstring>

static constinit struct {
    symbol_global lambda{"lambda"};
} symbols;

static Lisp_Object& first_child(window* w, bool horizontal)
{
    return horizontal ? w->first_hchild : w->first_vchild;
}

static void take_place_in_tree(window* replacement, window* old)
{
    Lisp_Object new_object = to_lisp(replacement), old_object = to_lisp(old);
    replacement->next_sibling = old->next_sibling;
    replacement->prev_sibling = old->prev_sibling;
    replacement->parent_win = old->parent_win;
    if (old->next_sibling != nil)
        as<window>(old->next_sibling)->prev_sibling = new_object;
    if (old->prev_sibling != nil)
        as<window>(old->prev_sibling)->next_sibling = new_object;
    if (old->parent_win != nil) {
        window* parent = as<window>(old->parent_win);
        for (Lisp_Object* child : {&parent->first_hchild, &parent->first_vchild})
            if (*child == old_object)
                *child = new_object;
    }
    if (frame_of(old)->root_win == old_object)
        frame_of(old)->root_win = new_object;
}

// Put a new combination into the tree in place of W, and make W its only child.
static void make_combination_parent(window* w, bool horizontal)
{
    window* parent = new_lcrecord_of<window>();
    constexpr size_t header = sizeof(lcrecord_head);
    std::memcpy(reinterpret_cast<char*>(parent) + header, reinterpret_cast<char*>(w) + header,
                sizeof(window) - header);
    make_window_caches(parent);
    parent->shown_buffer = parent->scrollbar_point_mark = parent->seen_point_mark =
        parent->seen_start_mark = parent->dedicated_to = nil;
    for (per_kind<Lisp_Object>* marks : {&parent->start_marks, &parent->point_marks})
        std::fill_n(marks->values, 3, nil);

    take_place_in_tree(parent, w);
    reset_face_cache(parent);
    first_child(parent, horizontal) = to_lisp(w);
    w->next_sibling = w->prev_sibling = w->first_hchild = w->first_vchild = nil;
    w->parent_win = to_lisp(parent);
}

// ---- Splitting

struct split_size {
    int pixels;     // that the old window keeps
    int characters; // lines or columns
};

static split_size size_after_split(window* w, Lisp_Object size, bool horizontal)
{
    if (size == nil) {
        int pixels = (horizontal ? w->width_px : w->height_px) >> 1;
        return {pixels, horizontal ? window_text_width_from_pixels(w, pixels, false)
                                   : window_lines_from_pixels(w, pixels, true)};
    }
    check_integer(size);
    int characters = unbox_int(size);
    return {horizontal ? window_pixels_from_text_width(w, characters, true)
                       : window_pixels_from_lines(w, characters, true),
            characters};
}

static void check_split_size(window* w, int characters, bool horizontal)
{
    const char* message = horizontal ? "Window width %d too small (after splitting)"
                                     : "Window height %d too small (after splitting)";
    int minimum = horizontal ? window_min_width : window_min_height;
    int rest = (horizontal ? window_text_width(w, false) : window_line_count(w, true)) - characters;
    if (characters < minimum)
        signal_error_formatted(message, characters);
    if (rest < minimum)
        signal_error_formatted(message, rest);
}

// (split-window &optional WINDOW CHSIZE HORFLAG)
// Split WINDOW, by default the selected one, into two windows that show the same buffer.
// The new window is below WINDOW, or to its right if HORFLAG is non-nil. WINDOW
// keeps CHSIZE lines or columns, by default half of them. Return the new window.
Lisp_Object split_window(Lisp_Object window, Lisp_Object size, Lisp_Object horizontal_flag)
{
    ::window* w = resolve_window_or_selected(window);
    if (!w->is_leaf())
        signal_error_formatted("Window is deleted");
    bool horizontal = horizontal_flag != nil;
    frame* f = frame_of(w);
    auto [pixels, characters] = size_after_split(w, size, horizontal);
    if (w->is_minibuffer())
        signal_error_formatted("Attempt to split minibuffer window");
    if (f->unsplittable)
        signal_error_formatted("Attempt to split unsplittable frame");
    raise_window_minimums();
    check_split_size(w, characters, horizontal);

    if (w->parent_win == nil || first_child(as<::window>(w->parent_win), horizontal) == nil)
        make_combination_parent(w, horizontal);

    ::window* added = as<::window>(allocate_window_record());
    added->owner_frame = w->owner_frame;
    added->parent_win = w->parent_win;
    added->next_sibling = w->next_sibling;
    if (w->next_sibling != nil)
        as<::window>(w->next_sibling)->prev_sibling = to_lisp(added);
    added->prev_sibling = to_lisp(w);
    w->next_sibling = to_lisp(added);
    added->shown_buffer = t;
    reset_face_cache(added);
    reset_glyph_cache(added);

    added->left_px = w->left_px;
    added->top_px = w->top_px;
    added->width_px = w->width_px;
    added->height_px = w->height_px;
    if (horizontal) {
        added->left_px += pixels;
        added->width_px -= pixels;
        w->width_px = pixels;
    } else {
        added->top_px += pixels;
        added->height_px -= pixels;
        w->height_px = pixels;
    }
    mark_frame_changed(f, change_kind::window_tree);
    set_window_buffer(to_lisp(added), w->shown_buffer);
    return to_lisp(added);
}

// ---- Deleting

void bury_window(window* w)
{
    w->next_sibling = w->prev_sibling = w->first_hchild = w->first_vchild = w->parent_win = nil;
    w->flags.dead = true;
    release_window_scrollbars(w);
    free_window_caches(w);
}

void mark_window_tree_deleted(window* w)
{
    for (Lisp_Object next = to_lisp(w); next != nil;) {
        w = as<window>(next);
        next = w->next_sibling;
        for (Lisp_Object child : {w->first_vchild, w->first_hchild})
            if (child != nil)
                mark_window_tree_deleted(as<window>(child));
        bury_window(w);
    }
}

static void forget_buffer(window* w)
{
    release_window_buffer(w);
    for (const per_kind<Lisp_Object>* marks : {&w->point_marks, &w->start_marks})
        for (Lisp_Object m : marks->values)
            unlink_marker(as<marker>(m));
    unlink_marker(as<marker>(w->scrollbar_point_mark));
}

void forget_deleted_last_window(frame* f)
{
    if (!as<window>(f->last_nonmini_win)->live())
        f->last_nonmini_win = frame_first_leaf(f);
}

static void select_successor(window* w)
{
    frame* f = frame_of(w);
    Lisp_Object ancestor = f->selected_win;
    while (ancestor != nil && ancestor != to_lisp(w))
        ancestor = as<window>(ancestor)->parent_win;
    if (ancestor == nil)
        return;
    Lisp_Object successor = next_window(to_lisp(w), symbols.lambda, nil, nil);
    if (selected_frame() == to_lisp(f))
        select_window(successor);
    else
        set_frame_selected_window_raw(f, successor);
}

static void give_space_to_neighbour(window* w, window* parent)
{
    bool after = w->prev_sibling == nil;
    Lisp_Object neighbour = after ? w->next_sibling : w->prev_sibling;
    window* n = as<window>(neighbour);
    if (after) {
        n->top_px = w->top_px;
        n->left_px = w->left_px;
    }
    if (parent->first_vchild != nil)
        resize_window_height(neighbour, n->height_px + w->height_px, true);
    else
        resize_window_width(neighbour, n->width_px + w->width_px, true);
}

// Replace PARENT by its only remaining child.
static void collapse_combination(window* parent)
{
    window* child =
        as<window>(parent->first_vchild != nil ? parent->first_vchild : parent->first_hchild);
    take_place_in_tree(child, parent);
    child->left_px = parent->left_px;
    child->top_px = parent->top_px;
    if (child->height_px != parent->height_px)
        resize_window_height(to_lisp(child), parent->height_px, true);
    if (child->width_px != parent->width_px)
        resize_window_width(to_lisp(child), parent->width_px, true);
    bury_window(parent);
}

static void remove_from_parent(window* w)
{
    window* parent = as<window>(w->parent_win);
    give_space_to_neighbour(w, parent);
    if (w->next_sibling != nil)
        as<window>(w->next_sibling)->prev_sibling = w->prev_sibling;
    if (w->prev_sibling != nil)
        as<window>(w->prev_sibling)->next_sibling = w->next_sibling;
    for (Lisp_Object* child : {&parent->first_hchild, &parent->first_vchild})
        if (*child == to_lisp(w))
            *child = w->next_sibling;
    Lisp_Object first = parent->first_vchild != nil ? parent->first_vchild : parent->first_hchild;
    if (as<window>(first)->next_sibling == nil)
        collapse_combination(parent);
}

// (delete-window &optional WINDOW FORCE)
// Delete WINDOW, by default the selected one, and give its space to a neighbour.
// If it is the only window, delete its frame. The last frame of a device is
// deleted only if FORCE or `allow-deletion-of-last-visible-frame' is non-nil.
Lisp_Object delete_window(Lisp_Object window, Lisp_Object force)
{
    ::window* w = window_argument(window);
    if (!w->live())
        return nil;
    frame* f = frame_of(w);
    if (w->parent_win == nil) {
        if (memq_unchecked(to_lisp(f), device_of(f)->frame_list) == nil)
            return nil;
        if (w->is_minibuffer())
            signal_error_formatted("Attempt to delete the minibuffer window");
        delete_frame_with_last_window(f, force != nil);
        return nil;
    }
    select_successor(w);
    if (w->shown_buffer != nil)
        forget_buffer(w);
    remove_from_parent(w);
    for (Lisp_Object child : {w->first_vchild, w->first_hchild})
        if (child != nil)
            mark_window_tree_deleted(as<::window>(child));
    bury_window(w);
    forget_deleted_last_window(f);
    mark_frame_changed(f, change_kind::window_tree);
    return nil;
}

// ---- Traversal

int map_window_siblings(Lisp_Object first, int (*function)(window* w, void* data), void* data)
{
    for (Lisp_Object next, x = first; x != nil; x = next) {
        window* w = as<window>(x);
        next = w->next_sibling;
        int result = w->first_vchild != nil   ? map_window_siblings(w->first_vchild, function, data)
                     : w->first_hchild != nil ? map_window_siblings(w->first_hchild, function, data)
                                              : function(w, data);
        if (result != 0)
            return result;
    }
    return 0;
}

int map_frame_windows(frame* f, int (*function)(window* w, void* data), void* data)
{
    return map_window_siblings(f->root_win, function, data);
}

// ---- Start-up

constinit primitive window_tree_primitives[] = {
    {"split-window", split_window, required(0), interactive("")},
    {"delete-window", delete_window, required(0), interactive("")},
};

void define_window_tree_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(window_tree_primitives);
}
