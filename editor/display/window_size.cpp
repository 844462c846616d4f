// Resizes windows, with their children and neighbours.

#include "core/errors.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"

#include <algorithm>
#include <cmath>

// The members of a window that store its height, or its width. Both follow the same rules.
struct window_dimension {
    int32_t window::* size;
    int32_t window::* edge;
    float window::* exact;
    Lisp_Object window::* children; // the list of children that divide this size among them
    Lisp_Object window::* others;   // the list of children that all have this size
};
constexpr window_dimension height_of_window{&window::height_px, &window::top_px,
                                            &window::exact_height, &window::first_vchild,
                                            &window::first_hchild};
constexpr window_dimension width_of_window{&window::width_px, &window::left_px,
                                           &window::exact_width, &window::first_hchild,
                                           &window::first_vchild};

static const window_dimension& side_of(bool is_height)
{
    return is_height ? height_of_window : width_of_window;
}

void raise_window_minimums()
{
    if (window_min_width <= 1)
        window_min_width = 2;
    if (window_min_height <= 1)
        window_min_height = 2;
}

static int character_size(window* w, bool is_height)
{
    return is_height ? window_character_height(w) : window_character_width(w);
}

static int minimum_size(window* w, bool is_height)
{
    int characters = !is_height ? window_min_width : w->is_minibuffer() ? 1 : window_min_height;
    return characters * character_size(w, is_height);
}

// share_out() rounds sizes to whole characters. Return the size before rounding, so that rounding errors do not add up.
// If the two sizes differ by a character or more, the size was changed elsewhere: then return the present size.
static double exact_size(const window* w, const window_dimension& side, int unit)
{
    int size = w->*side.size;
    float exact = w->*side.exact;
    return std::abs(exact - float(size)) < float(unit) ? exact : size;
}

// Resize the children in proportion, to multiples of UNIT. The last child gets the rest.
static void share_out(window* w, const window_dimension& side, int old_size, int unit,
                      bool is_height)
{
    int size = w->*side.size, edge = w->*side.edge;
    Lisp_Object first = w->*side.children;
    if (first == nil || (old_size == size && as<window>(first)->*side.edge == edge))
        return;
    double whole = 0, sum = 0;
    for (Lisp_Object x = first; x != nil; x = as<window>(x)->next_sibling)
        whole += exact_size(as<window>(x), side, unit);
    int start = 0;
    for (Lisp_Object x = first; x != nil; x = as<window>(x)->next_sibling) {
        window* child = as<window>(x);
        child->*side.edge = edge + start;
        double share = exact_size(child, side, unit) * size / std::max(whole, 1.0);
        sum += share;
        int end = size;
        if (child->next_sibling != nil)
            end = old_size == size ? start + child->*side.size : int(sum + 0.5) / unit * unit;
        set_window_pixel_size(x, end - start, true, is_height);
        child->*side.exact = float(share);
        start = end;
    }
}

// Return FIRST or a later sibling, whichever contains the window that was selected last, or nil.
static Lisp_Object window_in_use(Lisp_Object first)
{
    for (Lisp_Object x = first; x != nil; x = as<window>(x)->next_sibling) {
        Lisp_Object inside = frame_of(as<window>(x))->last_nonmini_win;
        while (inside != nil && inside != x)
            inside = as<window>(inside)->parent_win;
        if (inside != nil)
            return x;
    }
    return nil;
}

// Calls RESIZE for FIRST and its later siblings, the children of W. RESIZE may delete a child that has no room.
// The child in use comes last, so that the others are deleted first. When only one child is left, it replaces W,
// and W is no longer live.
template <typename Function>
static void resize_children(window* w, Lisp_Object first, Function resize)
{
    Lisp_Object used = window_in_use(first);
    for (Lisp_Object next, x = first; x != nil; x = next) {
        next = w->live() ? as<window>(x)->next_sibling : nil;
        if (x != used)
            resize(x, false);
    }
    if (used != nil)
        resize(used, true);
}

void set_window_pixel_size(Lisp_Object window, int size, bool nodelete, bool is_height)
{
    ::window* w = as<::window>(window);
    const window_dimension& side = side_of(is_height);
    int unit = character_size(w, is_height);
    int minimum = (is_height ? window_min_height : window_min_width) * unit;
    raise_window_minimums();
    if (!nodelete && w->parent_win != nil && size < minimum) {
        delete_window(window, nil);
        return;
    }
    int old_size = std::max(w->*side.size, 1);
    reset_window_ticks(w);
    mark_frame_changed(frame_of(w), change_kind::window_tree);
    if (w->*side.size != size)
        w->*side.exact = float(size); // `share_out' may correct it
    w->*side.size = size;

    resize_children(w, w->*side.others, [&](Lisp_Object x, bool) {
        as<::window>(x)->*side.edge = w->*side.edge;
        set_window_pixel_size(x, size, nodelete, is_height);
    });
    if (!w->live())
        return;
    share_out(w, side, old_size, unit, is_height);
    if (nodelete)
        return;
    resize_children(w, w->*side.children, [&](Lisp_Object x, bool used) {
        ::window* child = as<::window>(x);
        while (used && w->live() && child->*side.size < minimum_size(child, is_height))
            delete_window(child->next_sibling != nil ? child->next_sibling : child->prev_sibling,
                          nil);
        set_window_pixel_size(x, child->*side.size, false, is_height);
    });
}

// ---- Enlarging one window at the cost of others

// A window that gets too small is deleted. One that grows stays, even if it is still too small.
static void resize_by(Lisp_Object window, int delta, bool is_height)
{
    const window_dimension& side = side_of(is_height);
    set_window_pixel_size(window, as<::window>(window)->*side.size + delta, delta > 0, is_height);
}

static int spare_size(window* w, bool is_height)
{
    return w->*side_of(is_height).size - minimum_size(w, is_height);
}

// Return how much W can take from the other children of PARENT, if each gives in proportion to its
// size.
static int shared_spare_size(window* w, window* parent, bool is_height)
{
    const window_dimension& side = side_of(is_height);
    int64_t rest = parent->*side.size - w->*side.size, needed = 0;
    for (Lisp_Object x = parent->*side.children; x != nil; x = as<window>(x)->next_sibling) {
        int64_t size = std::max(as<window>(x)->*side.size, 1);
        if (as<window>(x) != w)
            needed =
                std::max(needed, (minimum_size(as<window>(x), is_height) * rest + size - 1) / size);
    }
    return int(rest - needed);
}

// Enlarge W by DELTA, and shrink the other children of PARENT in proportion to their sizes. To do this, first make
// W and PARENT too large, then give PARENT its old size again: this shrinks all its children, including W.
static void take_from_all_siblings(window* w, window* parent, int delta, bool is_height)
{
    const window_dimension& side = side_of(is_height);
    int64_t whole = parent->*side.size, size = w->*side.size;
    int growth = int(std::min<int64_t>(delta * whole / (whole - size - delta), 1 << 29));
    parent->*side.size += growth;
    set_window_pixel_size(to_lisp(w), int(size) + growth, true, is_height);
    set_window_pixel_size(to_lisp(parent), int(whole), true, is_height);
}

// Return how much W can grow at the cost of one neighbour, or of all other children of PARENT.
static int largest_growth(window* w, window* parent, bool is_height)
{
    int most = parent ? std::max(shared_spare_size(w, parent, is_height), 0) : 0;
    for (Lisp_Object neighbour : {w->next_sibling, w->prev_sibling})
        if (neighbour != nil)
            most = std::max(most, spare_size(as<window>(neighbour), is_height));
    return most;
}

void change_window_size(window* w, int delta, bool is_width)
{
    bool is_height = !is_width;
    const window_dimension& side = side_of(is_height);
    if (delta == 0)
        return;
    raise_window_minimums();
    if (frame_of(w)->root_win == to_lisp(w))
        signal_error_formatted("Won't change only window");
    while (w->parent_win != nil && as<window>(w->parent_win)->*side.children == nil)
        w = as<window>(w->parent_win);
    window* parent = w->parent_win == nil ? nullptr : as<window>(w->parent_win);
    if (!parent && is_width)
        signal_error_formatted("No other window to side of this one");

    int characters = is_width ? window_text_width_from_pixels(w, w->width_px, false)
                              : window_lines_from_pixels(w, w->height_px, true);
    int unit = character_size(w, is_height);
    int fewest = minimum_size(w, is_height) / unit;
    if (delta < 0 && characters + int64_t(delta) < fewest) {
        if (w->is_minibuffer())
            return;
        if (parent) {
            delete_window(to_lisp(w), nil);
            return;
        }
        delta = std::min(fewest - characters, 0); // shrink the root window to its minimum
    }

    delta = int(std::min<int64_t>(int64_t(delta) * unit, largest_growth(w, parent, is_height)));
    if (delta == 0)
        return;

    Lisp_Object next = w->next_sibling, previous = w->prev_sibling;
    auto can_give = [&](Lisp_Object neighbour) {
        return neighbour != nil && spare_size(as<window>(neighbour), is_height) >= delta;
    };
    if (can_give(next)) {
        as<window>(next)->*side.edge += delta;
        resize_by(next, -delta, is_height);
        resize_by(to_lisp(w), delta, is_height);
    } else if (can_give(previous)) {
        resize_by(previous, -delta, is_height);
        w->*side.edge -= delta;
        resize_by(to_lisp(w), delta, is_height);
    } else if (parent) {
        take_from_all_siblings(w, parent, delta, is_height);
    }
    reset_window_ticks(w);
    mark_frame_changed(frame_of(w), change_kind::window_tree);
}

void clamp_frame_size(frame* f, int* rows, int* columns)
{
    *rows = std::max(*rows, f->minibuffer_only() ? 1 : f->has_minibuffer ? 3 : 2);
    *columns = std::max(*columns, 2);
}

// ---- Primitives

// (enlarge-window N &optional SIDE WINDOW)
// Make WINDOW, by default the selected one, N lines higher, or with SIDE non-nil N columns wider.
static Lisp_Object enlarge_window(Lisp_Object n, Lisp_Object side, Lisp_Object window)
{
    check_integer(n);
    change_window_size(resolve_window_or_selected(window), unbox_int(n), side != nil);
    return nil;
}

// (shrink-window N &optional SIDE WINDOW)
// Make WINDOW, by default the selected one, N lines shorter, or with SIDE non-nil N columns narrower.
static Lisp_Object shrink_window(Lisp_Object n, Lisp_Object side, Lisp_Object window)
{
    check_integer(n);
    change_window_size(resolve_window_or_selected(window), -unbox_int(n), side != nil);
    return nil;
}

constinit primitive window_size_primitives[] = {
    {"enlarge-window", enlarge_window, required(1), interactive("_p")},
    {"shrink-window", shrink_window, required(1), interactive("_p")},
};

void define_window_size_primitives()
{
    define_primitives(window_size_primitives);
}
