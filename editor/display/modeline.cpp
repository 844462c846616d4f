// Builds modelines and frame titles from formats such as `modeline-format'.

#include "core/allocate.hpp"
#include "core/hash_tables.hpp"
#include "core/shared_symbols.hpp"
#include "core/variables.hpp"
#include "display/line_writer.hpp"
#include "display/modeline_constructs.hpp"
#include "display/redisplay.hpp"
#include "display/redisplay_variables.hpp"
#include "text/extent.hpp"

#include <algorithm>

namespace {
// An extent of the format, and the characters in the result that it covers.
struct shown_extent {
    Lisp_Object source;
    int32_t start, end;
};

constexpr int no_limit = -1;

struct modeline_writer {
    window* w;
    line_kind kind;
    line_writer s;
    int length = 0; // bytes so far
    int wide_letters = 0;
    int elements_left = 20000; // limits formats that contain themselves
};
} // namespace

static constinit Dynarr<shown_extent> shown_extents{};

// ---- Text

// Return the number of columns written. A wide letter has two.
static int column(const modeline_writer& m)
{
    return m.s.runes->cur + m.wide_letters;
}

static bool is_full(const modeline_writer& m, int maximum)
{
    return (maximum != no_limit && column(m) >= maximum) || m.s.room() <= 0;
}

static void pad_to(modeline_writer& m, int minimum)
{
    m.s.position = 0;
    while (column(m) < minimum && m.s.column_width <= m.s.room())
        append_blank_cell(m.s, m.s.column_width);
}

static void add_modeline_text(modeline_writer& m, std::string_view text, int minimum, int maximum)
{
    while (!text.empty() && !is_full(m, maximum)) {
        auto [bytes, columns] = first_letter(m.s, text);
        m.s.position = m.length + 1;
        if ((maximum != no_limit && column(m) + columns > maximum) ||
            !add_letter(m.s, text.substr(0, size_t(bytes)), columns))
            break;
        m.length += bytes;
        m.wide_letters += columns - 1;
        text.remove_prefix(size_t(bytes));
    }
    pad_to(m, minimum);
}

static void add_dashes(modeline_writer& m, int maximum)
{
    if (m.s.max_pixpos == INT_MAX) // titles have no right edge
        return;
    while (!is_full(m, maximum)) {
        int before = column(m);
        add_modeline_text(m, "-", 0, maximum);
        if (column(m) == before)
            return;
    }
}

// ---- Elements

static void add_element(modeline_writer& m, Lisp_Object element, int minimum, int maximum,
                        int depth);

static void add_construct(modeline_writer& m, char construct, int width, int maximum, int depth)
{
    switch (construct) {
    case 'M':
        add_element(m, global_mode_string, column(m) + width, maximum, depth + 1);
        break;
    case '-':
        add_dashes(m, maximum);
        break;
    default:
        add_modeline_text(m, decode_modeline_construct(m.w, construct, m.kind), 0, maximum);
    }
}

static void add_format_string(modeline_writer& m, Lisp_Object string, int maximum, int depth)
{
    std::string_view text(as_string(string).data, size_t(as_string(string).size));
    while (!text.empty() && !is_full(m, maximum)) {
        size_t percent = std::min(text.find('%'), text.size());
        add_modeline_text(m, text.substr(0, percent), 0, maximum);
        text.remove_prefix(std::min(percent + 1, text.size()));
        int width = 0;
        while (!text.empty() && text[0] >= '0' && text[0] <= '9') {
            width = std::min(width * 10 + (text[0] - '0'), 10000);
            text.remove_prefix(1);
        }
        if (text.empty() || is_full(m, maximum))
            return;
        add_construct(m, text[0], width, maximum, depth);
        text.remove_prefix(1);
    }
}

// Return the value for the buffer and console of the window, which need not be the selected ones.
static Lisp_Object value_in_window(const modeline_writer& m, Lisp_Object symbol)
{
    return symbol_value_in_context(symbol, as<buffer>(m.w->shown_buffer), console_of(frame_of(m.w)),
                                   false, nil, true);
}

static void add_list(modeline_writer& m, Lisp_Object list, int maximum, int depth)
{
    for (int i = 0; i < 49 && is_cons(list) && !is_full(m, maximum); ++i, list = cdr_of(list))
        add_element(m, car_of(list), 0, maximum, depth + 1);
}

static void add_within_extent(modeline_writer& m, Lisp_Object source, Lisp_Object element,
                              int maximum, int depth)
{
    int face_index = m.s.face_index, start = m.length;
    if (Lisp_Object face = extent_root_ancestor(as<extent>(source))->face; is<struct face>(face))
        m.s.face_index = face_cache_index_for_face(m.w, face);
    add_element(m, element, 0, maximum, depth + 1);
    m.s.face_index = face_index;
    shown_extents.append({source, start, m.length});
}

static void add_with_width(modeline_writer& m, int width, Lisp_Object rest, int maximum, int depth)
{
    int minimum = 0, start = column(m);
    if (width < 0)
        maximum = maximum == no_limit ? start - width : std::min(maximum, start - width);
    else
        minimum = maximum == no_limit ? start + width : std::min(maximum, start + width);
    add_element(m, rest, minimum, maximum, depth + 1);
}

static void add_cons(modeline_writer& m, Lisp_Object element, int maximum, int depth)
{
    Lisp_Object first = car_of(element), rest = cdr_of(element);
    if (is_symbol(first)) { // (SYMBOL THEN ELSE)
        Lisp_Object value = value_in_window(m, first);
        if (value == nil || value == unbound_marker)
            rest = is_cons(rest) ? cdr_of(rest) : nil;
        if (is_cons(rest))
            add_element(m, car_of(rest), 0, maximum, depth + 1);
    } else if (is_integer(first)) {
        add_with_width(m, unbox_int(first), rest, maximum, depth);
    } else if (is_cons(first) || is_string(first)) {
        add_list(m, element, maximum, depth);
    } else if (is<extent>(first) && !extent_destroyed_p(as<extent>(first))) {
        add_within_extent(m, first, rest, maximum, depth);
    } else {
        add_modeline_text(m, "*invalid*", 0, maximum);
    }
}

static void add_symbol(modeline_writer& m, Lisp_Object symbol, int maximum, int depth)
{
    Lisp_Object value = value_in_window(m, symbol);
    if (value == unbound_marker || value == symbol)
        return;
    if (is_string(value))
        add_modeline_text(m, {as_string(value).data, size_t(as_string(value).size)}, 0, maximum);
    else
        add_element(m, value, 0, maximum, depth + 1);
}

static void add_element(modeline_writer& m, Lisp_Object element, int minimum, int maximum,
                        int depth)
{
    if (--m.elements_left < 0)
        return;
    if (depth > 10)
        add_modeline_text(m, "*invalid*", 0, maximum);
    else if (is_string(element))
        add_format_string(m, element, maximum, depth);
    else if (is_symbol(element))
        add_symbol(m, element, maximum, depth);
    else if (is_cons(element))
        add_cons(m, element, maximum, depth);
    else if (is_glyph(element))
        append_glyph_cell(m.s, element, nil, false);
    else
        add_modeline_text(m, "*invalid*", 0, maximum);
    pad_to(m, minimum);
}

// ---- The resulting string, with copies of the format's extents for the mouse

static void detach_if_not_shown(Lisp_Object source, Lisp_Object copy, void*)
{
    bool shown = std::any_of(shown_extents.begin(), shown_extents.end(),
                             [&](const shown_extent& entry) { return entry.source == source; });
    if (!shown && !extent_detached_p(as<extent>(copy)))
        detach_extent(as<extent>(copy));
}

static Lisp_Object copy_of_extent(buffer* b, Lisp_Object source)
{
    Lisp_Object copy = gethash(source, b->modeline_extent_cache, nil);
    if (copy != nil)
        return copy;
    copy = new_extent_record();
    as<extent>(copy)->object = b->generated_modeline_string;
    puthash(source, copy, b->modeline_extent_cache);
    set_parent_of_extent(as<extent>(copy), as<extent>(source));
    return copy;
}

static std::string text_of(const Dynarr<screen_cell>& runes)
{
    std::string text;
    for (const screen_cell& cell : runes)
        if (cell.kind == rune_kind::character)
            text += char(cell.character.code);
        else if (cell.kind == rune_kind::letter)
            text += letter_text(cell);
    return text;
}

static void update_modeline_string(buffer* b, const modeline_writer& m)
{
    lisp_string& string = as_string(b->generated_modeline_string);
    if (string.size != m.length) {
        auto detach = [](Lisp_Object, Lisp_Object copy, void*) {
            if (!extent_detached_p(as<extent>(copy)))
                detach_extent(as<extent>(copy));
        };
        hashtable_map_c(detach, b->modeline_extent_cache, nullptr);
        resize_string_data(string, std::min(string.size, m.length), m.length - string.size);
    }
    text_of(*m.s.runes).copy(string.data, size_t(string.size));
    hashtable_map_c(detach_if_not_shown, b->modeline_extent_cache, nullptr);
    for (const shown_extent& entry : shown_extents) {
        extent* copy = as<extent>(copy_of_extent(b, entry.source));
        if (extent_detached_p(copy) || copy->start != entry.start || copy->end != entry.end)
            place_extent(copy, entry.start, entry.end, b->generated_modeline_string);
    }
}

// ---- The line

static void clear_line(screen_line* line, const line_edges& edges)
{
    Dynarr<screen_block>* blocks = line->block_list;
    free_margin_glyphs(line);
    *line = {};
    line->block_list = blocks;
    if (blocks)
        blocks->clear();
    line->edges = edges;
    line->is_modeline = true;
}

static screen_block* begin_block(screen_line* line, int start, int end)
{
    screen_block* block = display_block_of_kind(line, block_kind::text);
    block->runes->clear();
    block->start_pixel = start;
    block->end_pixel = end;
    return block;
}

int modeline_shadow_pixels(window* w)
{
    if (!is_window_system_frame(frame_of(w)))
        return 0;
    Lisp_Object value = w->cached[window_value::modeline_shadow_thickness];
    int thickness = is_integer(value) ? std::abs(unbox_int(value)) : 0;
    if (w->cached[window_value::has_modeline_p] == nil && thickness > 1)
        --thickness;
    return std::min(thickness, 10);
}

// Build the line below a window without a modeline.
static void build_separator(window* w, screen_line* line)
{
    int shadow = modeline_shadow_pixels(w);
    int start = line->edges.left_out + shadow, end = line->edges.right_out - shadow;
    line->line_ascent = uint16_t(frame_of(w)->type_ops->divider_height_op());
    line->baseline_y = int16_t(w->top_px + w->height_px - shadow);
    screen_cell cell{};
    cell.face_index = modeline_face_index;
    cell.x_pixel = int16_t(start);
    cell.pixel_width = int16_t(end - start);
    if (valid_console_type_p(shared.x)) {
        cell.kind = rune_kind::horizontal_line;
        cell.line = {1, 0};
    }
    begin_block(line, start, end)->runes->append(cell);
}

static void fill_rest_with_blank(line_writer& s)
{
    s.position = 0;
    s.face_index = modeline_face_index;
    if (s.room() > 0)
        append_blank_cell(s, s.room());
}

void build_modeline_line(window* w, screen_line* line, line_kind kind)
{
    clear_line(line, compute_window_margin_bounds(w, true));
    if (w->cached[window_value::has_modeline_p] == nil) {
        if (window_edge_specifier_width(w) == 0)
            build_separator(w, line);
        return;
    }
    buffer* b = as<buffer>(w->shown_buffer);
    int shadow = modeline_shadow_pixels(w);
    int start = line->edges.left_out + shadow, end = line->edges.right_out - shadow;
    shown_extents.clear();
    modeline_writer m{w, kind,
                      line_writer(w, begin_block(line, start, end)->runes, start, end, nullptr)};
    m.s.face_index = modeline_face_index;
    m.s.use_font();
    add_element(m, b->modeline_format, 0, no_limit, 0);
    fill_rest_with_blank(m.s);
    if (is_string(b->generated_modeline_string))
        update_modeline_string(b, m);
    line->line_ascent = uint16_t(m.s.max_ascent);
    line->line_descent = uint16_t(m.s.max_descent);
    line->baseline_y = int16_t(w->top_px + w->height_px - m.s.max_descent - shadow);
}

std::string format_title_string(window* w, Lisp_Object format, int face_index, line_kind kind)
{
    static constinit Dynarr<screen_cell> runes{};
    runes.clear();
    shown_extents.clear();
    modeline_writer m{w, kind, line_writer(w, &runes, 0, INT_MAX, nullptr)};
    m.s.face_index = face_index;
    add_element(m, format, 0, no_limit, 0);
    return text_of(runes);
}
