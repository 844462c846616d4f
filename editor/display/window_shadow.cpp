// The mirror of a frame's windows, which holds their display lines. Changes of the window tree only
// mark it as out of date; the next look at it brings it up to date, and windows that are still
// there keep their lines.

#include "core/errors.hpp"
#include "display/frame.hpp"
#include "display/scrollbar.hpp"

static void empty_lines(window_shadow* shadow)
{
    shadow->current_lines = dynarr_create<screen_line>();
    shadow->desired_lines = dynarr_create<screen_line>();
}

// The window has become a combination, which shows nothing itself.
static void clear_shadow(window_shadow* shadow)
{
    if (shadow->current_lines->capacity || shadow->desired_lines->capacity) {
        free_shadow_screen_lines(shadow);
        empty_lines(shadow);
    }
    if (shadow->vertical_scrollbar || shadow->horizontal_scrollbar)
        release_mirror_scrollbars(shadow);
    shadow->last_buffer = nullptr;
}

// Makes SHADOW the mirror of the chain that begins with WINDOW.
static window_shadow* update_shadow_subtree(Lisp_Object window, window_shadow* shadow)
{
    if (window == nil) {
        free_window_shadow_tree(shadow);
        return nullptr;
    }
    const ::window* w = as<::window>(window);
    if (!shadow) {
        shadow = static_cast<window_shadow*>(checked_malloc_zeroed(sizeof *shadow));
        shadow->frame = frame_of(w);
        empty_lines(shadow);
    }
    shadow->next = update_shadow_subtree(w->next_sibling, shadow->next);
    shadow->hchild = update_shadow_subtree(w->first_hchild, shadow->hchild);
    shadow->vchild = update_shadow_subtree(w->first_vchild, shadow->vchild);
    if (shadow->hchild || shadow->vchild)
        clear_shadow(shadow);
    return shadow;
}

window_shadow* refresh_frame_shadow(frame* f)
{
    f->shadow_root = update_shadow_subtree(f->root_win, f->shadow_root);
    f->shadow_dirty = false;
    return f->shadow_root;
}

void free_window_shadow_tree(window_shadow* shadow)
{
    while (shadow) {
        window_shadow* next = shadow->next;
        free_window_shadow_tree(shadow->hchild);
        free_window_shadow_tree(shadow->vchild);
        release_mirror_scrollbars(shadow);
        free_shadow_screen_lines(shadow);
        checked_free(shadow);
        shadow = next;
    }
}

// ---- From windows to their mirrors and back
//
// Both trees are walked in step until MATCHES says that a pair is the right one.

template <class Matches>
static bool find_pair(Lisp_Object& window, window_shadow*& shadow, Matches matches)
{
    Lisp_Object x = window;
    for (window_shadow* s = shadow; x != nil && s; x = as<::window>(x)->next_sibling, s = s->next) {
        const ::window* w = as<::window>(x);
        if (matches(x, s)) {
            window = x;
            shadow = s;
            return true;
        }
        for (auto [child, child_shadow] :
             {std::pair(w->first_vchild, s->vchild), std::pair(w->first_hchild, s->hchild)})
            if (child != nil && find_pair(child, child_shadow, matches)) {
                window = child;
                shadow = child_shadow;
                return true;
            }
    }
    return false;
}

window_shadow* window_shadow_lookup(window* w)
{
    frame* f = frame_of(w);
    if (f->shadow_dirty)
        refresh_frame_shadow(f);
    Lisp_Object window = f->root_win;
    window_shadow* shadow = f->shadow_root;
    auto is_w = [w](Lisp_Object x, window_shadow*) { return x == to_lisp(w); };
    return find_pair(window, shadow, is_w) ? shadow : nullptr;
}

Lisp_Object real_window(window_shadow* wanted, bool no_abort)
{
    Lisp_Object window = wanted->frame->root_win;
    window_shadow* shadow = wanted->frame->shadow_root;
    if (find_pair(window, shadow, [wanted](Lisp_Object, window_shadow* s) { return s == wanted; }))
        return window;
    lisp_assert(no_abort);
    return nil;
}

static window_shadow* shadow_of(window* w)
{
    window_shadow* shadow = window_shadow_lookup(w);
    lisp_assert(shadow);
    return shadow;
}

screen_lines* window_lines_of_kind(window* w, line_kind kind)
{
    switch (kind) {
    case CURRENT_LINES:
        return shadow_of(w)->current_lines;
    case DESIRED_LINES:
        return shadow_of(w)->desired_lines;
    default:
        return &motion_lines;
    }
}

buffer* window_shadow_last_buffer(window* w)
{
    return shadow_of(w)->last_buffer;
}

void set_window_shadow_last_buffer(window* w, buffer* b)
{
    shadow_of(w)->last_buffer = b;
}
