// Finds what is at a pixel of a frame, as it was last drawn. Also finds the pixel of a character in a
// window.

#include "display/redisplay.hpp"
#include "display/toolbar.hpp"
#include "text/letters.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>

namespace {
struct lookup {
    frame* f;
    int x, y;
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

// ---- The frame: toolbars and the border around the windows

static int toolbar_size(const frame* f, toolbar_position side)
{
    return f->toolbar_px[int(side)];
}

// Classify PIXEL, an x or y coordinate. The windows take the pixels from START to END; borders and
// toolbars are between them and the edges of the frame.
static location_code classify(int pixel, int start, int end, int size, int toolbar_before,
                              int toolbar_after)
{
    if (pixel < 0 || pixel >= size)
        return location_code::outside;
    if (pixel < toolbar_before || pixel >= size - toolbar_after)
        return location_code::toolbar;
    return pixel < start || pixel >= end ? location_code::border : location_code::nothing;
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
    l.found.code =
        classify(l.y, area.top, area.bottom, f->px_height, toolbar_size(f, toolbar_position::top),
                 toolbar_size(f, toolbar_position::bottom));
    if (l.found.code != location_code::toolbar) {
        location_code sideways = classify(l.x, area.left, area.right, f->px_width,
                                          toolbar_size(f, toolbar_position::left),
                                          toolbar_size(f, toolbar_position::right));
        if (sideways != location_code::nothing)
            l.found.code = sideways;
    }
}

// ---- A line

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
}

// Return 0 for the glyphs of extents, which have no position.
static int position_of(const screen_cell& cell)
{
    return std::max(cell.text_pos, 0);
}

static void locate_in_margin(lookup& l, const screen_line& line)
{
    if (const Dynarr<screen_cell>& text = text_runes(line); text.cur > 0) {
        bool is_left = l.x < line.edges.left_in;
        int position = position_of(text[is_left ? 0 : text.cur - 1]);
        l.found.closest_position = is_left && position == 0 ? line.bufpos : position;
    }
    int next, block = locate_pixel_area(line, l.x, &next);
    const Dynarr<screen_cell>* runes = block >= 0 ? (*line.block_list)[block].runes : nullptr;
    int rune = runes ? rune_at(*runes, l.x) : -1;
    if (rune < 0)
        return;
    const screen_cell& cell = (*runes)[rune];
    take_glyph(l.found, cell);
    take_place_in_object(l, line, cell);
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
    found.column = rune;

    if (line.is_modeline) {
        found.modeline_position = cell.text_pos;
        found.code = found.code == location_code::nothing ? location_code::modeline : found.code;
        take_glyph(found, cell);
        return;
    }
    const screen_cell* character = std::find_if(
        &cell, runes.end(), [](const auto& next) { return next.kind != rune_kind::glyph; });
    bool only_glyphs_follow = character == runes.end();
    found.position = position_of(cell);
    found.closest_position =
        only_glyphs_follow ? letter_beginning(as<buffer>(found.over->shown_buffer), line.end_bufpos)
                           : position_of(*character);
    if (is_outside || is_newline(cell))
        return;
    take_glyph(found, cell);
    take_place_in_object(l, line, cell);
    if (!only_glyphs_follow && found.code == location_code::nothing)
        found.code = location_code::text;
}

// ---- A window

static void locate_below_lines(lookup& l, window* w, int text_lines, int bottom)
{
    l.found.row = text_lines;
    if (is_window_system_frame(l.f))
        l.found.row += std::max(l.y - bottom, 0) / window_character_height(w);
    const marker* start = as<marker>(w->start_marks[CURRENT_LINES]);
    l.found.closest_position = start->owner ? window_end_from_cache(w, marker_char_pos(start)) : 0;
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
        if (line.is_modeline) {
            locate_in_text(l, line, window_displayed_lines(w));
            return;
        }
        if (l.x < line.edges.left_in || l.x >= line.edges.right_in) {
            l.found.row = i - has_modeline;
            locate_in_margin(l, line);
        } else {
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
        return;
    }
    bool beside_windows = l.y >= area.top && l.y < area.bottom;
    if (l.found.code != location_code::nothing && !beside_windows)
        return;
    l.x = std::clamp(l.x, area.left, std::max(area.right - 1, area.left));
    window* w = window_at_pixel(l.x, l.y, l.f->root_win);
    if (!w || (w->is_minibuffer() && !question_in(to_lisp(w))))
        return;
    l.found.over = w;
    if (is<buffer>(w->shown_buffer))
        locate_in_window(l, w);
}

pixel_location locate_pixel_in_frame(frame* f, int x, int y)
{
    pixel_location nowhere{location_code::nothing, 0, 0, 0, 0, nullptr, 0, 0, -1, nil, nil};
    if (!is<device>(f->owner_device) || !device_of(f)->live())
        return nowhere;
    lookup l{f, x, y, nowhere};
    locate_in_frame(l);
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
    *x = std::min(*x - w->left_px, w->width_px - 1);
    *y = std::min(*y - w->top_px, w->height_px - 1);
}
