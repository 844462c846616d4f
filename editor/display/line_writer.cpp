#include "display/line_writer.hpp"

#include "core/services.hpp"
#include "core/start_up.hpp"
#include "display/color_font.hpp"
#include "display/frame.hpp"
#include "display/redisplay_variables.hpp"

#include <algorithm>
#include <utility>

// ---- Fonts

static const font_instance* usable_font(window* w, int face_index)
{
    const font_instance* font = face_cache_font(w, face_index);
    return to_lisp(font) == null_font_instance ? nullptr : font;
}

font_measures measure_face(window* w, int face_index)
{
    if (noninteractive)
        return {1, 0, 1, false, false};
    const font_instance *own = usable_font(w, face_index), *font = own;
    if (!font)
        font = usable_font(w, default_face_index);
    if (!font)
        return {1, 0, 1, false, true};
    return {font->ascent_px, font->descent_px, std::max<int>(font->width_px, 1),
            font->is_proportional, !own};
}

line_writer::line_writer(window* w, Dynarr<screen_cell>* runes, int start_pixel, int max_pixel,
                         pending_items* pending)
    : w(w), ops(frame_of(w)->type_ops), runes(runes), pending(pending), pixpos(start_pixel),
      max_pixpos(max_pixel), column_width(measure_face(w, default_face_index).width)
{
}

void line_writer::measure()
{
    font = measure_face(w, face_index);
    measured_face = face_index;
    max_ascent = std::max(max_ascent, font.ascent);
    max_descent = std::max(max_descent, font.descent);
}

int line_writer::letter_width(std::string_view bytes, int columns)
{
    if (!font.proportional)
        return columns * font.width;
    return ops->text_width_op(&(*w->face_cache)[face_index],
                              reinterpret_cast<const unsigned char*>(bytes.data()),
                              int(bytes.size()));
}

// ---- Runes

screen_cell& line_writer::append(rune_kind kind, int width)
{
    int index = runes->cur++;
    if (index == runes->capacity)
        dynarr_grow_to(runes, index + 1);
    runes->high_water = std::max(runes->high_water, runes->cur);
    screen_cell& cell = (*runes)[index];
    cell.face_index = face_index;
    cell.x_pixel = int16_t(pixpos);
    cell.pixel_width = int16_t(width);
    cell.text_pos = position;
    cell.end_text_pos = end_position;
    cell.takes_cursor = !within_character;
    cell.kind = kind;
    pixpos += width;
    if (cell.takes_cursor &&
        (cursor == cursor_search::next_rune ||
         (cursor == cursor_search::by_position && position == cursor_position))) {
        cursor = cursor_search::ended;
        cursor_rune = index;
    }
    return cell;
}

bool skip_scrolled_columns(line_writer& s, int columns, bool of_text)
{
    if (s.hidden_columns == 0) {
        if (s.scroll_start)
            append_scroll_glyph(s, s.position - 1);
        return false;
    }
    s.hidden_columns = std::max(s.hidden_columns - columns, 0);
    if (s.hidden_columns == 0)
        append_scroll_glyph(s, of_text ? std::max(s.position, s.end_position) : s.position - 1);
    return true;
}

bool add_char_rune(line_writer& s, int character)
{
    if ((s.hidden_columns | s.scroll_start) && skip_scrolled_columns(s, 1))
        return true;
    s.use_font();
    if (s.font.no_font)
        character = '~';
    char byte = char(character);
    int width = s.letter_width({&byte, 1}, 1);
    if (width > s.room())
        return false;
    s.append(rune_kind::character, width).character.code = character;
    return true;
}

letter_size first_letter(const line_writer& s, std::string_view text)
{
    return s.ops->first_letter_op ? s.ops->first_letter_op(text) : letter_size{1, 1};
}

bool add_letter(line_writer& s, std::string_view bytes, int columns)
{
    if (bytes.size() == 1)
        return add_char_rune(s, (unsigned char)bytes[0]);
    int seen = s.hidden_columns ? columns - s.hidden_columns : columns;
    if ((s.hidden_columns | s.scroll_start) && skip_scrolled_columns(s, columns)) {
        if (seen > 0 && s.room() > 0) // a blank for the visible half of a wide letter
            append_blank_cell(s, std::min(seen * s.column_width, s.room()));
        return true;
    }
    s.use_font();
    int width = s.letter_width(bytes, columns);
    if (width > s.room())
        return false;
    screen_cell& cell = s.append(rune_kind::letter, width);
    cell.letter = {};
    bytes.copy(cell.letter.bytes, longest_letter);
    return true;
}

void append_blank_cell(line_writer& s, int width)
{
    s.use_font();
    lisp_assert(width <= s.room());
    s.append(rune_kind::blank, width);
}

// ---- Glyphs

void raise_line_height(line_writer& s, Lisp_Object glyph, int ascent, int descent)
{
    Lisp_Object window = to_lisp(s.w);
    if (!glyph_contrib_p_instance(glyph, window))
        return;
    int height = ascent + descent;
    Lisp_Object baseline = glyph_baseline_instance(glyph, window);
    if (baseline == nil) {
        s.max_height = std::max(s.max_height, height);
    } else {
        int above = height * unbox_int(baseline) / 100;
        s.max_ascent = std::max(s.max_ascent, above);
        s.max_descent = std::max(s.max_descent, height - above);
    }
}

static bool append_measured_glyph(line_writer& s, Lisp_Object glyph, Lisp_Object extent, int width,
                                  bool cursor_allowed)
{
    int offset = 0;
    if (s.hidden_columns > 0) {
        int columns = std::max((width + s.column_width - 1) / s.column_width, 1);
        offset = s.hidden_columns * s.column_width;
        if (skip_scrolled_columns(s, columns, cursor_allowed) &&
            (s.hidden_columns > 0 || width <= offset))
            return true;
        width -= offset;
    } else if (s.scroll_start) {
        append_scroll_glyph(s, s.position - 1);
    }
    int room = s.room();
    if (width > room) {
        if (s.runes->cur > 0 && !s.at_line_end && room < pixel_horizontal_clip_threshold)
            return false;
        width = std::max(room, 0);
    }
    if (width == 0)
        return true;

    cursor_search cursor = s.cursor;
    int face_index = s.face_index, position = s.position;
    if (!cursor_allowed) {
        s.cursor = cursor_search::ended;
        s.position = 0;
    }
    if (Lisp_Object face = as<struct glyph>(glyph)->face; face != nil)
        s.face_index = face_cache_index_for_face(s.w, face);
    screen_cell& cell = s.append(rune_kind::glyph, width);
    cell.glyph = {glyph, extent, offset};
    s.face_index = face_index;
    if (!cursor_allowed) {
        s.cursor = cursor;
        s.position = position;
    }
    return true;
}

bool append_glyph_cell(line_writer& s, Lisp_Object glyph, Lisp_Object extent, bool cursor_allowed)
{
    Lisp_Object window = to_lisp(s.w);
    int runes = s.runes->cur;
    if (!append_measured_glyph(s, glyph, extent, glyph_pixel_width(glyph, s.face_index, window),
                               cursor_allowed))
        return false;
    if (s.runes->cur > runes)
        raise_line_height(s, glyph, glyph_pixel_ascent(glyph, s.face_index, window),
                          glyph_pixel_descent(glyph, s.face_index, window));
    return true;
}

int built_in_glyph_width(window* w, built_in_glyph which)
{
    return noninteractive ? 1 : built_in_glyph_metrics(w, which).width;
}

// Uses cached sizes, because some texts have many of these glyphs.
bool append_built_in_glyph(line_writer& s, built_in_glyph which, bool cursor_allowed)
{
    if (noninteractive)
        return add_char_rune(s, '?');
    const glyph_cache_entry& entry = built_in_glyph_metrics(s.w, which);
    s.max_height = std::max(s.max_height, entry.ascent + entry.descent);
    return append_measured_glyph(s, entry.glyph, nil, entry.width, cursor_allowed);
}

// Add the glyph that stands for text scrolled off the left edge. A cursor in that text is shown on the glyph.
void append_scroll_glyph(line_writer& s, int end)
{
    int position = s.position, end_position = s.end_position;
    bool within_character = std::exchange(s.within_character, false);
    s.position = s.scroll_start;
    s.end_position = end;
    s.scroll_start = 0;
    if (s.cursor == cursor_search::by_position && s.position <= s.cursor_position &&
        s.cursor_position <= end)
        s.cursor = cursor_search::next_rune;
    append_built_in_glyph(s, built_in_glyph::hscroll, s.position <= end);
    s.position = position;
    s.end_position = end_position;
    s.within_character = within_character;
}

// ---- Characters of several runes

// Add the remaining runes of a character. Those that do not fit go to the next line.
static bool add_rest(line_writer& s, const unsigned char* text, int count)
{
    s.within_character = true;
    int i = 0;
    while (i < count && add_char_rune(s, text[i]))
        ++i;
    s.within_character = false;
    for (int rest = i; rest < count; ++rest)
        s.pending->append({pending_item::character, text[rest], nil});
    return i == count;
}

bool add_control_char(line_writer& s, int character)
{
    unsigned char shown = character ^ 0x40;
    return append_built_in_glyph(s, built_in_glyph::control_arrow) && add_rest(s, &shown, 1);
}

bool add_octal_escape(line_writer& s, int character)
{
    const unsigned char digits[] = {(unsigned char)('0' + (character >> 6 & 7)),
                                    (unsigned char)('0' + (character >> 3 & 7)),
                                    (unsigned char)('0' + (character & 7))};
    return append_built_in_glyph(s, built_in_glyph::octal_escape) && add_rest(s, digits, 3);
}

// ---- Display tables

static void collect_items(Lisp_Object entry, pending_items& items)
{
    if (is_vector(entry)) {
        for (int i = 0; i < as_vector(entry).size; ++i)
            if (Lisp_Object element = as_vector(entry).contents[i]; !is_vector(element))
                collect_items(element, items);
    } else if (is_string(entry)) {
        for (int i = 0; i < as_string(entry).size; ++i)
            items.append({pending_item::string_byte, (unsigned char)as_string(entry).data[i], nil});
    } else if (is_integer(entry)) {
        items.append({pending_item::character, int(entry.word & 0xff), nil});
    } else if (is_glyph(entry)) {
        items.append({pending_item::glyph, 0, entry});
    }
}

static int add_letter_of_items(line_writer& s, const pending_items& items, int first)
{
    char bytes[longest_letter];
    int count = 0;
    for (; count < longest_letter && first + count < items.cur &&
           items[first + count].kind == items[first].kind;
         ++count)
        bytes[count] = char(items[first + count].value);
    letter_size letter = first_letter(s, {bytes, size_t(count)});
    return add_letter(s, {bytes, size_t(letter.bytes)}, letter.columns) ? letter.bytes : 0;
}

// Add the item with index FIRST, and the other bytes of its letter. Return the number of items
// added, or 0 if the line is full.
static int add_item(line_writer& s, const pending_items& items, int first)
{
    const pending_item& item = items[first];
    switch (item.kind) {
    case pending_item::character:
        return add_char_rune(s, item.value);
    case pending_item::glyph:
        return append_glyph_cell(s, item.glyph_object, nil, true);
    case pending_item::tab:
    case pending_item::rest_of_tab:
        append_blank_cell(s, std::min(item.value, s.room()));
        return 1;
    case pending_item::string_byte:
    case pending_item::prompt_byte:
        return add_letter_of_items(s, items, first);
    }
    lisp_assert(!"unknown kind of pending item");
}

// Add ITEMS until the line is full. Return how many were added. Only the first item can get the
// cursor, and only if WITHIN_CHARACTER is false.
static int add_items(line_writer& s, const pending_items& items, bool within_character)
{
    s.within_character = within_character;
    int i = 0, added = 1;
    for (; i < items.cur && (added = add_item(s, items, i)) > 0; i += added)
        s.within_character = true;
    s.within_character = false;
    return i;
}

bool add_display_table_entry(line_writer& s, Lisp_Object entry)
{
    static constinit pending_items items{};
    items.clear();
    collect_items(entry, items);
    int added = add_items(s, items, false);
    if (added > 0)
        s.pending->append(items.data + added, items.cur - added);
    return added == items.cur;
}

bool add_pending_items(line_writer& s, const pending_items& items)
{
    int added = add_items(s, items, items[0].kind != pending_item::tab);
    s.pending->append(items.data + added, items.cur - added);
    return added == items.cur;
}

// ---- Height

void store_line_height(const line_writer& s, screen_line* line)
{
    int ascent = s.max_ascent, descent = s.max_descent;
    if (ascent + descent == 0) {
        font_measures font = measure_face(s.w, default_face_index);
        ascent = font.ascent;
        descent = font.descent;
    }
    if (s.max_height > ascent + descent) {
        int below = s.max_height * descent / (ascent + descent);
        ascent = std::max(ascent, s.max_height - below);
        descent = std::max(descent, below);
    }
    auto at_least = [&](window_value value) {
        Lisp_Object minimum = s.w->cached[value];
        return is_integer(minimum) ? unbox_int(minimum) : 0;
    };
    line->line_ascent = uint16_t(std::max(ascent, at_least(window_value::minimum_line_ascent)));
    line->line_descent = uint16_t(std::max(descent, at_least(window_value::minimum_line_descent)));
}
