// Shows glyphs of extents in the margins of a line.
//
// A margin has an outer area, as wide as `left-margin-width' or `right-margin-width', and an inner
// area, the white space between the outer area and the text.

#include "display/face.hpp"
#include "display/line_writer.hpp"
#include "text/extent.hpp"

#include <algorithm>

namespace {
struct margin {
    window* w;
    screen_line* line;
    Dynarr<margin_glyph>& glyphs;
    bool left;
    bool overflows; // glyphs that do not fit into the inner area move to the outer one
    int outer_room, inner_room;
};
} // namespace

static glyph_layout layout_of(const margin& m, const margin_glyph& entry)
{
    auto flags = extent_root_ancestor(as<extent>(entry.extent))->flags;
    return m.left ? flags.begin_glyph_layout : flags.end_glyph_layout;
}

static int total_width(const margin& m, margin_place place)
{
    int total = 0;
    for (const margin_glyph& entry : m.glyphs)
        if (entry.place == place)
            total += entry.width;
    return total;
}

// ---- Choosing the places

template <class Function> static void for_each_of(margin& m, glyph_layout layout, Function function)
{
    for (margin_glyph& entry : m.glyphs)
        if (layout_of(m, entry) == layout)
            function(entry);
}

static void place_whitespace_glyphs(margin& m, int& outer_room, int& inner_room)
{
    for_each_of(m, glyph_layout::whitespace, [&](margin_glyph& entry) {
        if (entry.width <= inner_room) {
            entry.place = margin_place::inner_whitespace;
            inner_room -= entry.width;
        } else if (m.overflows && entry.width <= outer_room) {
            entry.place = margin_place::outer_whitespace;
            outer_room -= entry.width;
        }
    });
}

static void place_inside_glyphs(margin& m, int& outer_room, int inner_room)
{
    // If a `whitespace' glyph is in the outer area, the inside glyphs go there too.
    int wanted_room = total_width(m, margin_place::outer_whitespace) > 0 ? 0 : inner_room;
    int total = 0;
    for_each_of(m, glyph_layout::inside_margin,
                [&](const margin_glyph& entry) { total += entry.width; });
    bool moving = m.overflows;
    for_each_of(m, glyph_layout::inside_margin, [&](margin_glyph& entry) {
        moving = moving && total > wanted_room && entry.width <= outer_room;
        if (moving) {
            entry.place = margin_place::outer_inside;
            outer_room -= entry.width;
            total -= entry.width;
        } else if (entry.width <= inner_room) {
            entry.place = margin_place::inner_inside;
            inner_room -= entry.width;
        }
    });
}

static void place_glyphs(margin& m)
{
    int outer_room = m.outer_room, inner_room = std::max(m.inner_room, 0);
    place_whitespace_glyphs(m, outer_room, inner_room);
    place_inside_glyphs(m, outer_room, inner_room);
    for_each_of(m, glyph_layout::outside_margin, [&](margin_glyph& entry) {
        if (entry.width <= outer_room) {
            entry.place = margin_place::outer_outside;
            outer_room -= entry.width;
        }
    });
}

// ---- Runes

namespace {
struct margin_writer {
    const margin& m;
    screen_block* block;
    int face_index; // of the margin itself
    int x;

    void add(rune_kind kind, int face, int width)
    {
        screen_cell cell{};
        cell.face_index = face;
        cell.x_pixel = int16_t(x);
        cell.pixel_width = int16_t(width);
        cell.text_pos = -1;
        cell.kind = kind;
        block->runes->append(cell);
        x += width;
    }
    void add_blank_to(int end)
    {
        if (end > x)
            add(rune_kind::blank, face_index, end - x);
    }
    void add_glyphs(margin_place place, bool last_first = false)
    {
        int count = m.glyphs.cur;
        for (int i = 0; i < count; ++i) {
            const margin_glyph& entry = m.glyphs[last_first ? count - 1 - i : i];
            if (entry.place != place || entry.width == 0)
                continue;
            add(rune_kind::glyph, entry.face_index, entry.width);
            (*block->runes)[block->runes->cur - 1].glyph = {entry.glyph, entry.extent, 0};
        }
    }
};
} // namespace

static margin_writer begin_block(const margin& m, block_kind kind, int start, int end)
{
    screen_block* block = display_block_of_kind(m.line, kind);
    block->runes->clear();
    block->start_pixel = start;
    block->end_pixel = end;
    Lisp_Object face = m.left ? left_margin_face_object : right_margin_face_object;
    return {m, block, face_cache_index_for_face(m.w, face), start};
}

static void write_left_margin(const margin& m, int text_start, bool has_outer, bool has_inner)
{
    const line_edges& edges = m.line->edges;
    if (has_outer) {
        margin_writer out =
            begin_block(m, block_kind::left_outer_margin, edges.left_out, edges.left_in);
        out.add_glyphs(margin_place::outer_outside);
        out.add_blank_to(edges.left_in - total_width(m, margin_place::outer_whitespace) -
                         total_width(m, margin_place::outer_inside));
        out.add_glyphs(margin_place::outer_inside);
        out.add_glyphs(margin_place::outer_whitespace, true);
    }
    if (has_inner) {
        margin_writer out =
            begin_block(m, block_kind::left_inner_margin, text_start, edges.left_white);
        out.add_glyphs(margin_place::inner_inside);
        out.add_blank_to(edges.left_white - total_width(m, margin_place::inner_whitespace));
        out.add_glyphs(margin_place::inner_whitespace, true);
    }
}

static void write_right_margin(const margin& m, bool has_outer, bool has_inner)
{
    const line_edges& edges = m.line->edges;
    if (has_inner) {
        margin_writer out =
            begin_block(m, block_kind::right_inner_margin, edges.right_white, edges.right_in);
        out.add_glyphs(margin_place::inner_whitespace);
        out.add_blank_to(edges.right_in - total_width(m, margin_place::inner_inside));
        out.add_glyphs(margin_place::inner_inside, true);
    }
    if (has_outer) {
        margin_writer out =
            begin_block(m, block_kind::right_outer_margin, edges.right_in, edges.right_out);
        out.add_glyphs(margin_place::outer_whitespace);
        out.add_glyphs(margin_place::outer_inside, true);
        out.add_blank_to(edges.right_out - total_width(m, margin_place::outer_outside));
        out.add_glyphs(margin_place::outer_outside);
    }
}

// ---- Both sides

static void measure_glyphs(const margin& m)
{
    Lisp_Object window = to_lisp(m.w);
    for (margin_glyph& entry : m.glyphs) {
        entry.width = glyph_pixel_width(entry.glyph, entry.face_index, window);
        entry.place = margin_place::none;
    }
}

static void raise_line(const margin& m)
{
    Lisp_Object window = to_lisp(m.w);
    pending_items none{};
    screen_block text = *display_block_of_kind(m.line, block_kind::text);
    line_writer s(m.w, text.runes, 0, 0, &none);
    s.max_ascent = m.line->line_ascent;
    s.max_descent = m.line->line_descent;
    for (const margin_glyph& entry : m.glyphs)
        if (entry.place != margin_place::none)
            raise_line_height(s, entry.glyph,
                              glyph_pixel_ascent(entry.glyph, entry.face_index, window),
                              glyph_pixel_descent(entry.glyph, entry.face_index, window));
    store_line_height(s, m.line);
}

static bool has_any(const margin& m, margin_place first, margin_place last)
{
    return std::any_of(m.glyphs.begin(), m.glyphs.end(), [&](const margin_glyph& entry) {
        return first <= entry.place && entry.place <= last;
    });
}

void layout_left_margin(window* w, screen_line* line, int arrow_width)
{
    const line_edges& edges = line->edges;
    int text_start = edges.left_in + arrow_width;
    margin m{w,
             line,
             *line->left_margin_glyphs,
             true,
             w->cached[window_value::use_left_overflow] != nil,
             edges.left_in - edges.left_out,
             edges.left_white - text_start};
    measure_glyphs(m);
    place_glyphs(m);
    write_left_margin(m, text_start,
                      has_any(m, margin_place::outer_outside, margin_place::outer_whitespace),
                      has_any(m, margin_place::inner_inside, margin_place::inner_whitespace));
    raise_line(m);
}

void layout_right_margin(window* w, screen_line* line)
{
    const line_edges& edges = line->edges;
    margin m{w,
             line,
             *line->right_margin_glyphs,
             false,
             w->cached[window_value::use_right_overflow] != nil,
             edges.right_out - edges.right_in,
             edges.right_in - edges.right_white};
    measure_glyphs(m);
    place_glyphs(m);
    write_right_margin(m, has_any(m, margin_place::outer_outside, margin_place::outer_whitespace),
                       has_any(m, margin_place::inner_inside, margin_place::inner_whitespace));
    raise_line(m);
}
