// The parts of a window: the text with its margins; the modeline at the bottom; a horizontal
// scrollbar above or below the text; and a vertical scrollbar, or a divider, beside it.

#include "core/errors.hpp"
#include "core/start_up.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "text/buffer.hpp"

#include <algorithm>
#include <cstdlib>

static int cached_number(window* w, window_value which)
{
    Lisp_Object value = w->cached[which];
    return is_integer(value) ? unbox_int(value) : 0;
}

int window_character_height(window* w)
{
    int height;
    default_face_metrics(to_lisp(w), nullptr, nullptr, &height, nullptr, nullptr);
    return std::max(height, 1);
}

int window_character_width(window* w)
{
    int width;
    default_face_metrics(to_lisp(w), nullptr, nullptr, nullptr, &width, nullptr);
    return std::max(width, 1);
}

// ---- The place of a window in its frame

struct place_in_combinations {
    bool first = true, last = true;
};

// Return which edges of the frame the window W touches.
// If CHILDREN is first_hchild, `first' is for the left edge, and `last' for the right edge.
// If CHILDREN is first_vchild, `first' is for the top edge, and `last' for the bottom edge.
// The minibuffer does not count: a window just above it touches the bottom edge.
static place_in_combinations place_among(const window* w, Lisp_Object window::* children)
{
    place_in_combinations place;
    for (; w->parent_win != nil; w = as<window>(w->parent_win)) {
        if (as<window>(w->parent_win)->*children == nil)
            continue;
        place.first &= w->prev_sibling == nil;
        place.last &= w->next_sibling == nil;
    }
    return place;
}

bool window_touches_left_edge(window* w)
{
    return place_among(w, &window::first_hchild).first;
}
bool window_touches_right_edge(window* w)
{
    return place_among(w, &window::first_hchild).last;
}
static bool is_lowest(window* w)
{
    return place_among(w, &window::first_vchild).last;
}
// Return the root of W's tree: the frame's root window, or W itself if it is the minibuffer window.
static const window* top_of_tree(const window* w)
{
    while (w->parent_win != nil)
        w = as<window>(w->parent_win);
    return w;
}
bool window_touches_top_edge(window* w)
{
    return top_of_tree(w)->prev_sibling == nil && place_among(w, &window::first_vchild).first;
}
bool window_touches_bottom_edge(window* w)
{
    return top_of_tree(w)->next_sibling == nil && is_lowest(w);
}

window* window_at_pixel(int x, int y, Lisp_Object first)
{
    for (; first != nil; first = as<window>(first)->next_sibling) {
        window* w = as<window>(first);
        for (Lisp_Object child : {w->first_vchild, w->first_hchild})
            if (window* inner = window_at_pixel(x, y, child))
                return inner;
        if (x >= 0 && y >= 0 && w->left_px <= x && x < w->left_px + w->width_px && w->top_px <= y &&
            y < w->top_px + w->height_px)
            return w;
    }
    return nullptr;
}

// ---- Scrollbars and dividers

static bool has_scrollbars(window* w)
{
    return is_window_system_frame(frame_of(w)) && !w->is_minibuffer() && w->shown_buffer != nil;
}

bool window_truncates_lines(window* w)
{
    if (w->hscroll_cols != 0)
        return true;
    if (!is<buffer>(w->shown_buffer))
        return false;
    bool narrow = !(window_touches_left_edge(w) && window_touches_right_edge(w));
    return (narrow && truncates_in_narrow_windows(w->shown_buffer)) ||
           as<buffer>(w->shown_buffer)->truncate_lines != nil;
}

int window_vscrollbar_pixel_width(window* w)
{
    return has_scrollbars(w) ? cached_number(w, window_value::scrollbar_width) : 0;
}

int window_edge_specifier_width(window* w)
{
    return has_scrollbars(w) && window_truncates_lines(w)
               ? cached_number(w, window_value::scrollbar_height)
               : 0;
}

int window_hscrollbar_offset(window*)
{
    return 0;
}

bool window_has_right_divider_p(window* w)
{
    if (window_vscrollbar_pixel_width(w))
        return false;
    return frame_of(w)->scrollbars_left ? !window_touches_left_edge(w)
                                        : !window_touches_right_edge(w);
}

int window_side_gutter_width(window* w, bool divider_only)
{
    if (!w->is_leaf())
        return 0;
    if (divider_only) {
        // This is for the modeline. It needs no divider if it has a shadow, but terminals show no shadows.
        if (is_window_system_frame(frame_of(w)) &&
            cached_number(w, window_value::modeline_shadow_thickness) != 0)
            return 0;
    } else if (int scrollbar = window_vscrollbar_pixel_width(w)) {
        return scrollbar;
    }
    return window_has_right_divider_p(w) ? frame_of(w)->type_ops->divider_width_op() : 0;
}

int window_left_edge_reserve_width(window* w, bool divider_only)
{
    return frame_of(w)->scrollbars_left ? window_side_gutter_width(w, divider_only) : 0;
}

int window_right_edge_reserve_width(window* w, bool divider_only)
{
    return frame_of(w)->scrollbars_left ? 0 : window_side_gutter_width(w, divider_only);
}

// ---- Above and below the text

static int modeline_line_height(window* w)
{
    for (const screen_lines* lines :
         {window_lines_of_kind(w, DESIRED_LINES), window_lines_of_kind(w, CURRENT_LINES)})
        if (lines->cur > 0 && (*lines)[0].is_modeline)
            return (*lines)[0].line_ascent + (*lines)[0].line_descent;
    return motion_modeline_height(w);
}

int window_modeline_pixel_height(window* w)
{
    if (w->is_minibuffer() || w->shown_buffer == nil)
        return 0;
    int shadows = 2 * modeline_shadow_pixels(w);
    if (w->cached[window_value::has_modeline_p] != nil)
        return noninteractive ? 0 : modeline_line_height(w) + shadows;
    // A window without a modeline has a divider instead, unless it has a horizontal scrollbar.
    return window_edge_specifier_width(w) ? 0
                                          : frame_of(w)->type_ops->divider_height_op() + shadows;
}

int window_top_edge_reserve_height(window* w)
{
    return w->is_leaf() && frame_of(w)->scrollbars_top ? window_edge_specifier_width(w) : 0;
}

int window_bottom_edge_reserve_height(window* w)
{
    if (!w->is_leaf())
        return 0;
    int scrollbar = frame_of(w)->scrollbars_top ? 0 : window_edge_specifier_width(w);
    return window_modeline_pixel_height(w) + scrollbar;
}

// ---- Lines and columns

int window_lines_from_pixels(window* w, int height, bool include_gutters)
{
    if (!include_gutters)
        height -= window_top_edge_reserve_height(w) + window_bottom_edge_reserve_height(w);
    return std::max(height / window_character_height(w), 0);
}

int window_pixels_from_lines(window* w, int lines, bool include_gutters)
{
    int64_t height = int64_t(lines) * window_character_height(w);
    if (!include_gutters)
        height += window_top_edge_reserve_height(w) + window_bottom_edge_reserve_height(w);
    return int(std::clamp<int64_t>(height, 0, INT32_MAX));
}

int window_line_count(window* w, bool include_gutters)
{
    return window_lines_from_pixels(w, w->height_px, include_gutters);
}

static int margin_columns(window* w, window_value margin)
{
    return std::max(cached_number(w, margin), 0);
}

int window_left_margin_pixel_width(window* w)
{
    if (w->shown_buffer == nil || w->is_minibuffer())
        return 0;
    return std::min(margin_columns(w, window_value::left_margin_width),
                    window_text_width(w, true)) *
           window_character_width(w);
}

int window_right_margin_pixel_width(window* w)
{
    if (w->shown_buffer == nil || w->is_minibuffer())
        return 0;
    int rest = window_text_width(w, true) - margin_columns(w, window_value::left_margin_width);
    return std::clamp(margin_columns(w, window_value::right_margin_width), 0, std::max(rest, 0)) *
           window_character_width(w);
}

static int margins(window* w)
{
    return window_left_margin_pixel_width(w) + window_right_margin_pixel_width(w);
}

int window_text_width_from_pixels(window* w, int width, bool include_margins)
{
    width -= window_side_gutter_width(w, false);
    if (!include_margins)
        width -= margins(w);
    return std::max(width / window_character_width(w), 0);
}

int window_pixels_from_text_width(window* w, int columns, bool include_margins)
{
    int64_t width =
        int64_t(columns) * window_character_width(w) + window_side_gutter_width(w, false);
    if (!include_margins)
        width += margins(w);
    return int(std::clamp<int64_t>(width, 0, INT32_MAX));
}

int window_text_width(window* w, bool include_margins)
{
    return window_text_width_from_pixels(w, w->width_px, include_margins);
}

// ---- The lines that are shown

int window_displayed_lines(window* w)
{
    const screen_lines& lines = *window_lines_of_kind(w, CURRENT_LINES);
    int count = lines.cur;
    if (count == 0 || w->shown_buffer == nil || w->drawn_height != w->height_px)
        return window_lines_from_pixels(w, w->height_px, false);
    const screen_line &first = lines[0], &last = lines[count - 1];
    const buffer* b = as<buffer>(w->shown_buffer);
    bool has_text = count > 1 || !first.is_modeline;
    bool clipped = scroll_on_clipped_lines && has_text && last.clipped_height != 0;

    if (b->text->end_char - w->end_pos[CURRENT_LINES] <= b->zv_char)
        return count - (count > 1 && first.is_modeline) - clipped;

    // The text ends above the bottom. Also count the lines that would fit below the text.
    count -= first.is_modeline;
    if (clipped)
        return count - 1;
    int bottom = w->top_px + w->height_px - window_bottom_edge_reserve_height(w);
    int y = has_text ? last.baseline_y + last.line_descent - last.clipped_height
                     : w->top_px + window_top_edge_reserve_height(w);
    return count + std::max(bottom - y, 0) / window_character_height(w);
}

// ---- Primitives

template <bool (*test)(window*)> static Lisp_Object window_place_p(Lisp_Object window)
{
    return box_bool(test(resolve_window_or_selected(window)));
}

constinit primitive window_edge_primitives[] = {
    // (window-lowest-p WINDOW)
    // Return t if no window of the same frame is below WINDOW, except the minibuffer.
    {"window-lowest-p", window_place_p<is_lowest>},
    // (window-highest-p WINDOW)
    // Return t if no window is above WINDOW.
    {"window-highest-p", window_place_p<window_touches_top_edge>},
    // (window-leftmost-p WINDOW)
    // Return t if no window is to the left of WINDOW.
    {"window-leftmost-p", window_place_p<window_touches_left_edge>},
    // (window-rightmost-p WINDOW)
    // Return t if no window is to the right of WINDOW.
    {"window-rightmost-p", window_place_p<window_touches_right_edge>},
};

void define_window_edge_primitives()
{
    define_primitives(window_edge_primitives);
}
