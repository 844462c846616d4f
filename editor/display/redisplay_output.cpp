// Draws the differences between the lines that a window should show and those on the screen, and
// records what is on the screen.

#include "console/tty_console.hpp"
#include "core/errors.hpp"
#include "display/redisplay.hpp"
#include "display/scrollbar.hpp"
#include "display/toolbar.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <climits>
#include <utility>

static bool has_changes(const frame* f, uint32_t bits)
{
    return f->changes & bits;
}

constexpr uint32_t everything_looks_new = change_bits(change_kind::faces, change_kind::window_tree);

// ---- Differences

namespace {
struct cursor_area {
    int start = 0, width = 0, height = 0; // width 0: no cursor

    bool operator==(const cursor_area&) const = default;
};

struct line_output {
    window* w;
    frame* f;
    console_type_ops* ops;
    const screen_line* shown;                // the line on the screen, or null
    screen_line* wanted;                     // the line to draw in its place
    const face_cache_element* changed_faces; // null: no face changed
    cursor_area cursor;
    // The runes under the text cursor, or null. Always null on terminals: they draw the cursor.
    const screen_cell *shown_under_cursor, *wanted_under_cursor;

    void draw(int block, int first, int end, int start_pixel) const
    {
        ops->output_block_op(w, wanted, block, first, end, start_pixel, cursor.start, cursor.width,
                             cursor.height);
    }
};
} // namespace

static bool same_rune(const screen_cell& a, const screen_cell& b)
{
    if (a.face_index != b.face_index || a.x_pixel != b.x_pixel || a.pixel_width != b.pixel_width ||
        a.kind != b.kind)
        return false;
    switch (a.kind) {
    case rune_kind::character:
        return a.character.code == b.character.code;
    case rune_kind::letter:
        return letter_text(a) == letter_text(b);
    case rune_kind::glyph:
        return a.glyph.glyph == b.glyph.glyph && a.glyph.extent == b.glyph.extent &&
               a.glyph.offset == b.glyph.offset;
    case rune_kind::horizontal_line:
        return a.line.thickness == b.line.thickness && a.line.offset == b.line.offset;
    case rune_kind::blank:
        break;
    }
    return true;
}

static bool is_drawn_alike(const line_output& out, const screen_cell& shown,
                           const screen_cell& wanted)
{
    bool has_cursor = &wanted == out.wanted_under_cursor;
    return same_rune(shown, wanted) && (&shown == out.shown_under_cursor) == has_cursor &&
           !(out.changed_faces && out.changed_faces[wanted.face_index].changed);
}

namespace {
struct pixel_span {
    int start = 0, end = INT_MAX;
};
} // namespace

// Return the part of the line's text that was visible. Arrow and margin glyphs may cover the rest.
static pixel_span seen_text(const screen_line& line)
{
    pixel_span seen;
    for (const screen_block& block : *line.block_list)
        if (block.type >= block_kind::right_inner_margin && block.type != block_kind::arrow_overlay)
            seen.end = std::min(seen.end, block.start_pixel);
        else if (block.type != block_kind::text)
            seen.start = std::max(seen.start, block.end_pixel);
    return seen;
}

static const face_cache_element* faces_if_any_changed(const window* w)
{
    for (const face_cache_element& face : *w->face_cache)
        if (face.changed)
            return w->face_cache->data;
    return nullptr;
}

// Whether W needs another background, for example that of its new buffer. In batch mode, the cache
// is empty.
static bool has_new_background(window* w)
{
    return w->face_cache->cur > 0 && (*w->face_cache)[default_face_index].changed;
}

static bool same_edges(const line_edges& a, const line_edges& b)
{
    return a.left_out == b.left_out && a.left_in == b.left_in && a.right_in == b.right_in &&
           a.right_out == b.right_out;
}

static bool same_geometry(const screen_line& a, const screen_line& b)
{
    return a.baseline_y == b.baseline_y && a.line_ascent == b.line_ascent &&
           a.line_descent == b.line_descent && a.clipped_height == b.clipped_height &&
           same_edges(a.edges, b.edges);
}

static int rune_at_pixel(const screen_block& block, int pixel)
{
    const Dynarr<screen_cell>& runes = *block.runes;
    int i = 0;
    while (i < runes.cur && runes[i].x_pixel + runes[i].pixel_width <= pixel)
        ++i;
    return i;
}

static int rune_reaching_pixel(const screen_block& block, int pixel)
{
    const Dynarr<screen_cell>& runes = *block.runes;
    int i = runes.cur;
    while (i > 0 && runes[i - 1].x_pixel >= pixel)
        --i;
    return i;
}

// The cursor is as wide as its rune. On a blank, such as a tab, it is as wide as a character.
static cursor_area cursor_area_of(window* w, const screen_line& line)
{
    const screen_cell* cell = cell_with_cursor(line);
    if (!cell)
        return {};
    int height, width;
    default_face_char_metrics(to_lisp(w), &height, &width);
    return {cell->x_pixel, cell->kind == rune_kind::blank ? width : cell->pixel_width, height};
}

// Whether LAST is a newline whose place on the terminal is empty, because the old line was shorter.
// Don't draw it: it would become a space, which the terminal's mouse would copy with the text.
static bool is_blank_already(const line_output& out, const screen_block& shown,
                             const screen_cell& last)
{
    bool is_line_end = last.kind == rune_kind::character && last.character.code == '\n';
    return is_terminal_frame(out.f) && is_line_end && last.x_pixel >= shown.end_pixel &&
           out.shown->block_list->cur == 1 && !out.changed_faces;
}

// Draw the runes of the wanted block that differ from the shown one, from START up to END.
static bool diff_display_blocks(const line_output& out, int shown_block, int wanted_block,
                                int start_pixel, int end_pixel)
{
    const screen_block& from = (*out.shown->block_list)[shown_block];
    const screen_block& to = (*out.wanted->block_list)[wanted_block];
    lisp_assert(from.type == to.type);
    const Dynarr<screen_cell>&old_runes = *from.runes, &runes = *to.runes;
    int first = start_pixel <= to.start_pixel ? 0 : rune_at_pixel(to, start_pixel);
    int end = end_pixel >= to.end_pixel ? runes.cur : rune_reaching_pixel(to, end_pixel);
    // The text cursor shows through an overlay arrow or a glyph that covers it. If the cursor changes, the
    // arrow or glyph must be drawn again.
    auto cursor_below = [&to](const cursor_area& cursor) {
        bool is_below = cursor.start < to.end_pixel && to.start_pixel < cursor.start + cursor.width;
        return is_below ? cursor : cursor_area{};
    };
    bool same_cursor = to.type == block_kind::text ||
                       cursor_below(cursor_area_of(out.w, *out.shown)) == cursor_below(out.cursor);
    if (!has_changes(out.f, everything_looks_new) && same_geometry(*out.shown, *out.wanted) &&
        same_cursor) {
        pixel_span seen = to.type == block_kind::text ? seen_text(*out.shown) : pixel_span{};
        auto stays = [&](int i) {
            const screen_cell& cell = old_runes[i];
            return is_drawn_alike(out, cell, runes[i]) &&
                   std::max<int>(cell.x_pixel, start_pixel) >= seen.start &&
                   std::min(cell.x_pixel + cell.pixel_width, end_pixel) <= seen.end;
        };
        int common = std::min(old_runes.cur, end);
        while (first < common && stays(first))
            ++first;
        if (first >= end)
            return false;
        if (old_runes.cur == runes.cur)
            while (end > first + 1 && stays(end - 1))
                --end;
        if (end == runes.cur && is_blank_already(out, from, runes[end - 1]))
            --end;
    }
    out.draw(wanted_block, first, end, start_pixel);
    return true;
}

int locate_pixel_area(const screen_line& line, int pixel, int* next)
{
    const line_edges& e = line.edges;
    *next = e.right_out;
    auto boundary = [&](int edge) {
        if (edge > pixel && edge < *next)
            *next = edge;
    };
    for (int edge : {e.left_out, e.left_in, e.right_in})
        boundary(edge);
    int found = -1;
    if (!line.block_list)
        return found;
    const Dynarr<screen_block>& blocks = *line.block_list;
    for (int i = 0; i < blocks.cur; ++i) {
        const screen_block& block = blocks[i];
        boundary(block.start_pixel);
        boundary(block.end_pixel);
        if (block.start_pixel <= pixel && pixel < block.end_pixel &&
            (found < 0 || block.type > blocks[found].type))
            found = i;
    }
    return found;
}

// ---- One line

static void clear_gap(const line_output& out, int start, int end)
{
    const screen_line& line = *out.wanted;
    if (start >= line.edges.right_out)
        return;
    int face = default_face_index;
    if (start < line.edges.left_in)
        face = face_cache_index_for_face(out.w, left_margin_face_object);
    else if (start >= line.edges.right_in)
        face = face_cache_index_for_face(out.w, right_margin_face_object);
    int height = line.line_ascent + line.line_descent - line.clipped_height;
    out.ops->clear_region_op(to_lisp(out.w), face, start, line.baseline_y - line.line_ascent,
                             end - start, height);
}

// Whether a terminal can clear the gap with one command, which clears up to the edge of the screen.
static bool is_cleared_at_once(const line_output& out, int gap_end)
{
    return is_terminal_frame(out.f) && tty_data(console_of(out.f))->can.clear_line_end &&
           window_touches_left_edge(out.w) && gap_end >= out.f->cols;
}

// Updates the line in pieces. A piece ends where a block begins or ends, so it shows at most one block.
static bool output_text_line(const line_output& out, int start, int end, bool forced)
{
    bool drew = false;
    bool gaps_stay = out.shown && !forced && same_geometry(*out.shown, *out.wanted) &&
                     !has_changes(out.f, everything_looks_new) && !has_new_background(out.w);
    for (int x = start, next; x < end; x = next) {
        int wanted = locate_pixel_area(*out.wanted, x, &next), shown = -1, gap_end = next;
        if (out.shown) {
            int next_shown;
            shown = locate_pixel_area(*out.shown, x, &next_shown);
            if (wanted < 0 && next_shown > x) // stop at the old line's next boundary too
                next = std::min(next, next_shown);
        }
        next = std::min(next, end);
        if (wanted < 0) {
            if (gaps_stay && shown < 0)
                continue;
            if (is_cleared_at_once(out, gap_end))
                next = std::min(gap_end, end);
            clear_gap(out, x, next);
            drew = true;
            continue;
        }
        const screen_block& block = (*out.wanted->block_list)[wanted];
        if (forced || shown < 0 || (*out.shown->block_list)[shown].type != block.type ||
            out.shown->block_list->cur != out.wanted->block_list->cur) {
            out.draw(wanted, rune_at_pixel(block, x), rune_reaching_pixel(block, next), x);
            drew = true;
        } else if (diff_display_blocks(out, shown, wanted, x, next)) {
            drew = true;
        }
    }
    return drew;
}

// Clear the strips of the frame on both sides of the line.
static void clear_borders(const line_output& out)
{
    int left = out.f->border_px, right = space_right_of_windows(out.f);
    if (left == 0 && right == 0)
        return;
    const screen_line& line = *out.wanted;
    int top = line.baseline_y - line.line_ascent;
    int height = line.line_ascent + line.line_descent - line.clipped_height;
    if (line.is_modeline) {
        int shadow = modeline_shadow_pixels(out.w);
        top -= shadow;
        height += 2 * shadow;
    }
    Lisp_Object window = to_lisp(out.w);
    if (window_touches_left_edge(out.w))
        out.ops->clear_region_op(window, default_face_index, out.w->left_px - left, top, left,
                                 height);
    if (window_touches_right_edge(out.w))
        out.ops->clear_region_op(window, default_face_index, out.w->left_px + out.w->width_px, top,
                                 right, height);
}

static bool output_modeline(const line_output& out)
{
    const Dynarr<screen_block>* blocks = out.wanted->block_list;
    if (!blocks || blocks->cur == 0)
        return false;
    int start = blocks->data[0].start_pixel;
    if (out.shown && out.shown->block_list && out.shown->block_list->cur > 0 &&
        !out.w->flags.redraw)
        return diff_display_blocks(out, 0, 0, start, out.wanted->edges.right_out);
    out.draw(0, 0, -1, start);
    return true;
}

static void output_line(window* w, const screen_line* shown, screen_line* wanted, int start,
                        int end, bool forced)
{
    frame* f = frame_of(w);
    bool has_cursor = !is_terminal_frame(f);
    line_output out{.w = w,
                    .f = f,
                    .ops = f->type_ops,
                    .shown = shown,
                    .wanted = wanted,
                    .changed_faces = faces_if_any_changed(w),
                    .cursor = cursor_area_of(w, *wanted),
                    .shown_under_cursor = shown && has_cursor ? cell_with_cursor(*shown) : nullptr,
                    .wanted_under_cursor = has_cursor ? cell_with_cursor(*wanted) : nullptr};
    bool drew = wanted->is_modeline
                    ? output_modeline(out)
                    : output_text_line(out, std::max(start, wanted->edges.left_out),
                                       std::min(end, wanted->edges.right_out), forced);
    if (drew || has_changes(f, everything_looks_new) || f->clear)
        clear_borders(out);
}

void redraw_line_range(window* w, screen_line* line, int start, int end)
{
    output_line(w, nullptr, line, start, end, true);
}

// Draw what differs from the line on the screen. The desired line then takes its place.
static void draw_desired_line(window* w, int index)
{
    screen_lines* current = window_lines_of_kind(w, CURRENT_LINES);
    screen_line* wanted = &(*window_lines_of_kind(w, DESIRED_LINES))[index];
    output_line(w, index < current->cur ? &(*current)[index] : nullptr, wanted, 0, INT_MAX, false);
    std::swap(*line_to_fill(current, index), *wanted); // WANTED keeps the old line's storage
}

// ---- Beside the windows

// Clear HEIGHT rows of pixels from TOP, as wide as W. If W touches the frame's left or right edge, also
// clear the space beside W there.
static void clear_strip(window* w, int top, int height)
{
    frame* f = frame_of(w);
    int left = w->left_px, width = w->width_px;
    if (window_touches_left_edge(w)) {
        left -= f->border_px;
        width += f->border_px;
    }
    if (window_touches_right_edge(w))
        width += space_right_of_windows(f);
    f->type_ops->clear_region_op(to_lisp(w), default_face_index, left, top, width, height);
}

static void clear_strip_above(window* w)
{
    // Clear the border and, above it, the toolbar's last row of pixels. Without a toolbar, that row
    // is outside the frame.
    const frame* f = frame_of(w);
    clear_strip(w, f->toolbar_px[int(toolbar_position::top)] - 1, f->border_px + 1);
}

static void clear_strip_below(window* w)
{
    if (int height = space_below_windows(frame_of(w)); height > 0)
        clear_strip(w, w->top_px + w->height_px, height);
}

// ---- Below the lines

void clear_window_below_lines(window* w, screen_lines* lines, int least_top, int largest_bottom)
{
    frame* f = frame_of(w);
    int top = w->top_px + window_top_edge_reserve_height(w);
    int bottom = w->top_px + w->height_px - window_bottom_edge_reserve_height(w);
    if (lines->cur > 0 && !(lines->cur == 1 && (*lines)[0].is_modeline)) {
        const screen_line& last = (*lines)[lines->cur - 1];
        top = last.baseline_y + last.line_descent - last.clipped_height;
    }
    // Also clear the corner beside the horizontal scrollbar: a part of a modeline may be there.
    if (has_changes(f, everything_looks_new) || has_new_background(w) || w->flags.redraw) {
        int scrollbar = window_edge_specifier_width(w);
        if (f->scrollbars_top)
            top -= lines->cur > 0 ? 0 : scrollbar;
        else
            bottom += scrollbar;
    }
    if (least_top >= 0)
        top = std::max(top, least_top);
    if (largest_bottom >= 0)
        bottom = std::min(bottom, largest_bottom);
    if (top < bottom)
        f->type_ops->clear_to_window_end_op(w, top, bottom);
    if (largest_bottom < 0 && window_touches_bottom_edge(w))
        clear_strip_below(w);
}

// ---- The whole window

static int bottom_of(const screen_lines& lines)
{
    const screen_line& last = lines.data[lines.cur - 1];
    return last.is_modeline ? 0 : last.baseline_y + last.line_descent;
}

namespace {
struct band {
    bool needed = false;
    int top = -1, bottom = -1;
};
} // namespace

static band band_to_clear(window* w, const screen_lines& current, const screen_lines& desired)
{
    if (has_changes(frame_of(w), everything_looks_new) || has_new_background(w) || w->flags.redraw)
        return {true};
    if (current.cur == 0 || desired.cur == 0 ||
        current.data[0].is_modeline != desired.data[0].is_modeline ||
        !same_geometry(current.data[0], desired.data[0]) ||
        !same_edges(current.data[current.cur - 1].edges, desired.data[desired.cur - 1].edges)) {
        w->flags.redraw = true;
        return {true};
    }
    int old_bottom = bottom_of(current), new_bottom = bottom_of(desired);
    if (old_bottom > new_bottom)
        return {true, new_bottom, old_bottom};
    return {};
}

static void make_desired_records_current(window* w)
{
    place_marker(w->start_marks[CURRENT_LINES], w->start_marks[DESIRED_LINES], w->shown_buffer,
                 false);
    w->end_pos[CURRENT_LINES] = w->end_pos[DESIRED_LINES];
    w->flags.redraw = false;
    w->drawn_buffer = as<buffer>(w->shown_buffer)->uid;
    w->drawn_truncated = window_truncates_lines(w);
}

// Terminals are flushed after the whole frame, when the place of their cursor is known.
static void end_window_output(frame* f)
{
    if (!is_terminal_frame(f))
        f->type_ops->output_end_op(device_of(f));
}

void draw_window_desired_lines(window* w)
{
    frame* f = frame_of(w);
    screen_lines* current = window_lines_of_kind(w, CURRENT_LINES);
    screen_lines* desired = window_lines_of_kind(w, DESIRED_LINES);
    bool new_tree = has_changes(f, change_bits(change_kind::window_tree));
    band below = band_to_clear(w, *current, *desired);

    f->type_ops->output_begin_op(device_of(f));
    if (new_tree && f->border_px > 0 && window_touches_top_edge(w))
        clear_strip_above(w);
    for (int i = 0; i < desired->cur; ++i)
        draw_desired_line(w, i);
    current->cur = std::exchange(desired->cur, 0);
    if (window_has_right_divider_p(w) &&
        (new_tree || f->clear || w->flags.redraw || faces_if_any_changed(w)))
        f->type_ops->output_vertical_divider_op(w, new_tree || w->flags.redraw);
    if (below.needed)
        clear_window_below_lines(w, current, below.top, below.bottom);
    make_desired_records_current(w);
    end_window_output(f);
    refresh_window_scrollbars(w, !w->is_minibuffer());
}

void draw_modeline(window* w)
{
    frame* f = frame_of(w);
    f->type_ops->output_begin_op(device_of(f));
    draw_desired_line(w, 0);
    window_lines_of_kind(w, DESIRED_LINES)->clear();
    end_window_output(f);
}

// ---- The cursor

screen_line* line_with_cursor(window* w)
{
    for (screen_line& line : *window_lines_of_kind(w, CURRENT_LINES))
        if (cell_with_cursor(line))
            return &line;
    return nullptr;
}

// Redraw a rune that gets or loses the cursor. Terminals draw the cursor themselves.
static void redraw_cell(window* w, screen_line* line, int rune)
{
    const screen_cell& cell = (*(*line->block_list)[0].runes)[rune];
    if (!is_terminal_frame(frame_of(w)))
        redraw_line_range(w, line, cell.x_pixel, cell.x_pixel + cell.pixel_width);
}

static bool shows_position(const screen_cell& cell, int position)
{
    int last = std::max(cell.text_pos, cell.end_text_pos);
    return cell.text_pos > 0 && cell.text_pos <= position && position <= last;
}

static int rune_for_cursor(const screen_line& line, int position)
{
    const Dynarr<screen_cell>& runes = *(*line.block_list)[0].runes;
    for (int i = 0; i < runes.cur; ++i)
        if (runes[i].takes_cursor && shows_position(runes[i], position))
            return i;
    return -1;
}

bool move_cursor_in_window(window* w, int position)
{
    screen_line* from = line_with_cursor(w);
    if (!from)
        return false;
    if (shows_position(*cell_with_cursor(*from), position))
        return true;
    for (screen_line& to : *window_lines_of_kind(w, CURRENT_LINES)) {
        if (to.is_modeline || position < to.bufpos || position > to.end_bufpos)
            continue;
        int rune = rune_for_cursor(to, position);
        if (rune < 0 || (scroll_on_clipped_lines && to.clipped_height > 0))
            return false;
        int old_rune = std::exchange(from->cursor_rune, -1);
        to.cursor_rune = rune;
        redraw_cell(w, from, old_rune);
        redraw_cell(w, &to, rune);
        end_window_output(frame_of(w));
        return true;
    }
    return false;
}

static window* window_with_cursor(frame* f)
{
    return as<window>(cursor_in_echo_area && f->has_minibuffer ? f->minibuf_win : f->selected_win);
}

void redraw_frame_cursor(frame* f, bool flush)
{
    window* w = window_with_cursor(f);
    screen_line* line = line_with_cursor(w);
    if (!line)
        return;
    redraw_cell(w, line, line->cursor_rune);
    if (flush)
        f->type_ops->output_end_op(device_of(f));
}

bool locate_frame_cursor(frame* f, int* x, int* baseline)
{
    window* w = window_with_cursor(f);
    screen_lines& lines = *window_lines_of_kind(w, CURRENT_LINES);
    const screen_line* line = line_with_cursor(w);
    const screen_cell* cell = line ? cell_with_cursor(*line) : nullptr;
    if (!cell && w->is_minibuffer() &&
        lines.cur > 0) { // the cursor is in the hidden end of a long message
        line = &lines[lines.cur - 1];
        const Dynarr<screen_cell>& runes = *(*line->block_list)[0].runes;
        cell = runes.cur > 0 ? &runes[runes.cur - 1] : nullptr;
    }
    if (!cell || w->cached[window_value::text_cursor_visible_p] == nil)
        return false;
    *x = cell->x_pixel;
    *baseline = line->baseline_y;
    return true;
}
