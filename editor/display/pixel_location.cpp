// Finds what is at a pixel of a frame, as it was last drawn. Also finds the pixel of a character in a
// window.

#include "display/redisplay.hpp"
#include "display/toolbar.hpp"
#include "text/letters.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <climits>

namespace {
// A range of pixels for which a lookup has the same result.
struct pixel_range {
    int from, to;
    void narrow(int first, int end)
    {
        from = std::max(from, first);
        to = std::min(to, end);
    }
};

struct lookup {
    frame* f;
    int x, y;
    pixel_range columns, rows;
    pixel_location found;
};
} // namespace

// ---- Changes of the text since it was drawn

static bool shows_drawn_buffer(const window* w)
{
    return is<buffer>(w->shown_buffer) && w->drawn_buffer == as<buffer>(w->shown_buffer)->uid;
}

static bool is_up_to_date(const window* w)
{
    return shows_drawn_buffer(w) &&
           w->seen_modify_tick >= as<buffer>(w->shown_buffer)->text->modify_count;
}

// A character was at POSITION when it was drawn. Return where it is now, or 0 if W has got another
// buffer.
static int current_position(const window* w, int position)
{
    // A minibuffer can show a message instead of its buffer. Then POSITION is in the message.
    if (!shows_drawn_buffer(w))
        return w->is_minibuffer() ? position : 0;
    const buffer* b = as<buffer>(w->shown_buffer);
    if (position == 0 || is_up_to_date(w) || b->unchanged_at_start < 0)
        return position;
    int from_end = w->seen_text_end - position, end = b->text->end_char;
    return from_end <= b->unchanged_at_end ? end - from_end
                                           : std::min(position, end - b->unchanged_at_end);
}

// ---- The last result is cached, because the mouse moves over many pixels of the same character

static void remember(const lookup& l)
{
    device* d = device_of(l.f);
    const pixel_location& found = l.found;
    d->pixel_cache = {.valid = true,
                      .x_from = l.columns.from,
                      .x_to = l.columns.to,
                      .column = found.column,
                      .object_x = found.object_x,
                      .y_from = l.rows.from,
                      .y_to = l.rows.to,
                      .row = found.row,
                      .object_y = found.object_y,
                      .over = found.over,
                      .position = found.position,
                      .closest_position = found.closest_position,
                      .modeline_position = found.modeline_position,
                      .code = int(found.code)};
    d->located_frame = to_lisp(l.f);
    d->located_glyph = found.glyph;
    d->located_extent = found.extent;
}

static bool recall(frame* f, int x, int y, pixel_location* answer)
{
    const device* d = device_of(f);
    const pixel_location_cache& c = d->pixel_cache;
    if (!c.valid || d->located_frame != to_lisp(f) || x < c.x_from || x >= c.x_to || y < c.y_from ||
        y >= c.y_to || (c.over && !is_up_to_date(c.over)))
        return false;
    *answer = {location_code(c.code),
               c.column,
               c.row,
               c.object_x,
               c.object_y,
               c.over,
               c.position,
               c.closest_position,
               c.modeline_position,
               d->located_glyph,
               d->located_extent};
    return true;
}

void invalidate_pixel_location_caches()
{
    for_each_device([](device* d) { d->pixel_cache.valid = false; });
}

// ---- The frame: toolbars and the border around the windows

static int toolbar_size(const frame* f, toolbar_position side)
{
    return f->toolbar_px[int(side)];
}

// Classify PIXEL, an x or y coordinate. The windows take the pixels from START to END; borders and
// toolbars are between them and the edges of the frame.
static location_code classify(int pixel, int start, int end, int size, int toolbar_before,
                              int toolbar_after, pixel_range* range)
{
    auto is_within = [&](int from, int to) {
        if (pixel < from || pixel >= to)
            return false;
        *range = {from, to};
        return true;
    };
    if (pixel < 0 || pixel >= size)
        return location_code::outside;
    if (is_within(0, toolbar_before) || is_within(size - toolbar_after, size))
        return location_code::toolbar;
    if (is_within(toolbar_before, start) || is_within(end, size - toolbar_after))
        return location_code::border;
    *range = {start, end};
    return location_code::nothing;
}

struct window_area {
    int left, top, right, bottom;
};

static window_area area_of_windows(frame* f)
{
    int border = f->border_px;
    return {toolbar_size(f, toolbar_position::left) + border,
            toolbar_size(f, toolbar_position::top) + border,
            f->px_width - toolbar_size(f, toolbar_position::right) - border,
            f->px_height - toolbar_size(f, toolbar_position::bottom) - border};
}

static void classify_by_frame(lookup& l, const window_area& area)
{
    frame* f = l.f;
    pixel_range rows{l.y, l.y + 1}, columns{l.x, l.x + 1};
    l.found.code =
        classify(l.y, area.top, area.bottom, f->px_height, toolbar_size(f, toolbar_position::top),
                 toolbar_size(f, toolbar_position::bottom), &rows);
    if (l.found.code != location_code::border && l.found.code != location_code::toolbar) {
        location_code sideways = classify(l.x, area.left, area.right, f->px_width,
                                          toolbar_size(f, toolbar_position::left),
                                          toolbar_size(f, toolbar_position::right), &columns);
        if (sideways != location_code::nothing)
            l.found.code = sideways;
    }
    l.rows = rows;
    l.columns = columns;
}

// ---- A line

static const Dynarr<screen_cell>* runes_of(const screen_line& line, int block)
{
    return block >= 0 ? (*line.block_list)[block].runes : nullptr;
}

static const Dynarr<screen_cell>& text_runes(const screen_line& line)
{
    static constinit Dynarr<screen_cell> none{};
    if (line.block_list)
        for (const screen_block& block : *line.block_list)
            if (block.type == block_kind::text)
                return *block.runes;
    return none;
}

static int rune_at(const Dynarr<screen_cell>& runes, int x)
{
    for (int i = 0; i < runes.cur; ++i)
        if (runes[i].x_pixel <= x && x < runes[i].x_pixel + runes[i].pixel_width)
            return i;
    return -1;
}

static void take_glyph(pixel_location& found, const screen_cell& cell)
{
    if (cell.kind == rune_kind::glyph) {
        found.glyph = cell.glyph.glyph;
        found.extent = cell.glyph.extent;
    }
}

static void take_place_in_object(lookup& l, const screen_line& line, const screen_cell& cell)
{
    l.found.object_x = l.x - cell.x_pixel;
    l.found.object_y = l.y - (line.baseline_y - line.line_ascent);
    if (cell.kind != rune_kind::glyph)
        return;
    l.found.object_x += cell.glyph.offset;
    l.found.object_y -=
        picture_top_in_line(cell.glyph.glyph, to_lisp(l.found.over), line.line_ascent);
    // Each pixel of a glyph has its own object_x and object_y, so the result is only for this pixel.
    l.columns = {l.x, l.x + 1};
    l.rows = {l.y, l.y + 1};
}

static void locate_in_margin(lookup& l, const screen_line& line)
{
    int next, block = locate_pixel_area(line, l.x, &next);
    const Dynarr<screen_cell>* runes = runes_of(line, block);
    int rune = runes ? rune_at(*runes, l.x) : -1;
    if (rune < 0) {
        l.columns = {l.x, l.x + 1};
        return;
    }
    const screen_cell& cell = (*runes)[rune];
    take_glyph(l.found, cell);
    l.columns.narrow(cell.x_pixel, cell.x_pixel + cell.pixel_width);
    take_place_in_object(l, line, cell);
}

// Return 0 for the glyphs of extents, which have no position.
static int position_of(const screen_cell& cell)
{
    return std::max(cell.text_pos, 0);
}

// Return the position of the first character after the glyph with index RUNE. If no character
// follows, return the position of the line's last character.
static int position_after_glyphs(const window* w, const screen_line& line,
                                 const Dynarr<screen_cell>& runes, int rune)
{
    for (int i = rune + 1; i < runes.cur; ++i)
        if (runes[i].kind != rune_kind::glyph)
            return position_of(runes[i]);
    return letter_beginning(as<buffer>(w->shown_buffer), line.end_bufpos);
}

static bool is_newline(const screen_cell& cell)
{
    return cell.kind == rune_kind::character && cell.character.code == '\n';
}

static void locate_in_text(lookup& l, const screen_line& line, int row)
{
    pixel_location& found = l.found;
    const Dynarr<screen_cell>& runes = text_runes(line);
    found.row = row;
    if (runes.cur == 0)
        return;
    int rune = rune_at(runes, l.x);
    bool is_outside = rune < 0;
    if (is_outside)
        rune = l.x < runes[0].x_pixel ? 0 : runes.cur - 1;
    const screen_cell& cell = runes[rune];
    int end = cell.x_pixel + cell.pixel_width;
    l.columns.narrow(is_outside && l.x >= end ? end : cell.x_pixel, is_outside ? INT_MAX : end);
    found.column = rune;

    if (line.is_modeline) {
        found.modeline_position = cell.text_pos;
        found.code = found.code == location_code::nothing ? location_code::modeline : found.code;
        take_glyph(found, cell);
        return;
    }
    found.position = found.closest_position = position_of(cell);
    bool glyphs_follow = false;
    if (cell.kind == rune_kind::glyph) {
        found.closest_position = position_after_glyphs(found.over, line, runes, rune);
        glyphs_follow =
            std::all_of(runes.data + rune, runes.data + runes.cur,
                        [](const auto& later) { return later.kind == rune_kind::glyph; });
    }
    if (is_outside || is_newline(cell))
        return;
    take_glyph(found, cell);
    take_place_in_object(l, line, cell);
    if (!glyphs_follow && found.code == location_code::nothing)
        found.code = location_code::text;
}

static void set_closest_position(lookup& l, const screen_line& line)
{
    const Dynarr<screen_cell>& runes = text_runes(line);
    if (runes.cur == 0)
        return;
    if (l.x < line.edges.left_white) {
        int first = position_of(runes[0]);
        l.found.closest_position = first ? first : line.bufpos;
    } else if (l.x >= line.edges.right_white) {
        l.found.closest_position = position_of(runes[runes.cur - 1]);
    }
}

// ---- A window

static void locate_below_lines(lookup& l, window* w, int text_lines, int bottom)
{
    l.found.row = text_lines;
    if (is_window_system_frame(l.f))
        l.found.row += std::max(l.y - bottom, 0) / window_character_height(w);
    const marker* start = as<marker>(w->start_marks[CURRENT_LINES]);
    l.found.closest_position = start->owner ? window_end_from_cache(w, marker_char_pos(start)) : 0;
    l.rows = {l.y, l.y + 1};
}

static void locate_in_window(lookup& l, window* w)
{
    const screen_lines& lines = *window_lines_of_kind(w, CURRENT_LINES);
    int has_modeline = lines.cur > 0 && lines.data[0].is_modeline;
    int bottom = w->top_px + window_top_edge_reserve_height(w);
    for (int i = 0; i < lines.cur; ++i) {
        const screen_line& line = lines[i];
        int top = line.baseline_y - line.line_ascent, end = line.baseline_y + line.line_descent;
        if (!line.is_modeline)
            bottom = end;
        if (l.y < top || l.y >= end)
            continue;
        l.rows.narrow(top, end);
        if (line.is_modeline) {
            locate_in_text(l, line, window_displayed_lines(w));
            return;
        }
        set_closest_position(l, line);
        if (l.x < line.edges.left_in || l.x >= line.edges.right_in) {
            l.found.row = i - has_modeline;
            locate_in_margin(l, line);
        } else {
            l.columns.narrow(line.edges.left_in, line.edges.right_in);
            locate_in_text(l, line, i - has_modeline);
        }
        l.found.position = current_position(w, l.found.position);
        l.found.closest_position = current_position(w, l.found.closest_position);
        return;
    }
    locate_below_lines(l, w, lines.cur - has_modeline, bottom);
}

static void locate_in_frame(lookup& l)
{
    window_area area = area_of_windows(l.f);
    classify_by_frame(l, area);
    if (l.found.code == location_code::toolbar) {
        l.found.glyph = toolbar_button_at_pixel(l.f, l.x, l.y);
        l.rows = {l.y, l.y + 1};
        l.columns = {l.x, l.x + 1};
        return;
    }
    bool beside_windows = l.y >= area.top && l.y < area.bottom;
    if (l.found.code != location_code::nothing && !beside_windows)
        return;
    l.x = std::clamp(l.x, area.left, std::max(area.right - 1, area.left));
    window* w = window_at_pixel(l.x, l.y, l.f->root_win);
    if (!w || (w->is_minibuffer() && !question_in(to_lisp(w)))) {
        // Cache this result only for this row: the rows above and below may be in other windows.
        l.rows = {l.y, l.y + 1};
        return;
    }
    l.found.over = w;
    if (is<buffer>(w->shown_buffer))
        locate_in_window(l, w);
}

pixel_location locate_pixel_in_frame(frame* f, int x, int y)
{
    pixel_location nowhere{location_code::nothing, 0, 0, 0, 0, nullptr, 0, 0, -1, nil, nil};
    if (!is<device>(f->owner_device) || !device_of(f)->live())
        return nowhere;
    pixel_location answer;
    if (recall(f, x, y, &answer))
        return answer;
    lookup l{f, x, y, {x, x + 1}, {y, y + 1}, nowhere};
    locate_in_frame(l);
    remember(l);
    return l.found;
}

// ---- From a character to its pixel

void window_cell_to_pixel(window* w, int column, int row, int* x, int* y)
{
    const screen_lines& lines = *window_lines_of_kind(w, CURRENT_LINES);
    int first = lines.cur > 0 && lines.data[0].is_modeline, text_lines = lines.cur - first;
    int width = window_character_width(w), height = window_character_height(w);
    column = std::max(column, 0);
    row = std::max(row, 0);
    if (row < text_lines) {
        const screen_line& line = lines[first + row];
        *y = line.baseline_y - line.line_ascent +
             (line.line_ascent + line.line_descent - line.clipped_height) / 2;
        const Dynarr<screen_cell>& runes = text_runes(line);
        if (column < runes.cur) {
            *x = runes[column].x_pixel + runes[column].pixel_width / 2;
        } else {
            int end = runes.cur ? runes[runes.cur - 1].x_pixel + runes[runes.cur - 1].pixel_width
                                : line.edges.left_in;
            *x = end + (column - runes.cur) * width + width / 2;
        }
    } else {
        int bottom = w->top_px + window_top_edge_reserve_height(w);
        if (text_lines > 0)
            bottom = lines[lines.cur - 1].baseline_y + lines[lines.cur - 1].line_descent;
        *y = bottom + (row - text_lines) * height + height / 2;
        *x = w->left_px + window_left_edge_reserve_width(w, false) + column * width + width / 2;
    }
    *x = std::min(*x, w->left_px + w->width_px) - w->left_px;
    *y = std::min(*y, w->top_px + w->height_px) - w->top_px;
}
