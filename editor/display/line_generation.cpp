// Generates one line of a window from the text of its buffer.

#include "core/errors.hpp"
#include "core/start_up.hpp"
#include "display/line_writer.hpp"
#include "display/redisplay.hpp"
#include "display/redisplay_variables.hpp"
#include "text/columns.hpp"
#include "text/extent.hpp"
#include "text/extent_fragment.hpp"
#include "text/line_scan.hpp"
#include "text/marker.hpp"

#include <algorithm>

// The extents at the current position. This is static so that all lines reuse its arrays.
static constinit extent_span_view view{};

namespace {
enum class line_end { newline, text_end, full };

struct text_line {
    window* w;
    buffer* b;
    screen_line* line;
    int start;
    int position;
    // Where the next line starts, or a position after the end of the text if there is none.
    int next = 0;

    bool shows_text, truncates;
    int hidden_indentation = 0; // lines indented at least this far are hidden; 0: none
    bool return_hides_rest = false;
    bool octal_controls;
    int printable_from; // bytes from this value on are shown unchanged, like printable ASCII
    bool shows_letters; // show letters of several bytes as letters, not byte by byte
    int start_column;
    int line_end_width; // of the truncation or continuation glyph

    line_rest* rest; // what the next line must show first
    Lisp_Object display_table = nil;
    int glyphs_shown = 0; // of the extents at `position'
    line_writer s;
};
} // namespace

// ---- Settings

static void set_selective_display(text_line& t)
{
    Lisp_Object selective = t.b->selective_display;
    if (is_integer(selective) && unbox_int(selective) > 0)
        t.hidden_indentation = unbox_int(selective);
    else
        t.return_hides_rest = selective != nil;
}

static void look_for_cursor(text_line& t, int position)
{
    if (position < t.start)
        return;
    t.s.cursor = cursor_search::by_position;
    t.s.cursor_position = position;
}

// Skip the text up to END. If the cursor is in it, the next rune gets the cursor.
static void pass_hidden_text(text_line& t, int end)
{
    line_writer& s = t.s;
    if (s.cursor == cursor_search::by_position && s.cursor_position < end)
        s.cursor = cursor_search::next_rune;
    t.position = end;
}

// ---- Lines hidden by their indentation

static int skip_indented_lines(const text_line& t, int line_start)
{
    while (line_start < t.b->zv_char &&
           indentation_width_at(t.b, line_start) >= t.hidden_indentation)
        line_start = scan_to_newline_quiet(t.b, line_start, 1);
    return line_start;
}

static bool is_line_start(const buffer* b, int position)
{
    return position <= b->begv_char || text_byte(b, position - 1) == '\n';
}

// ---- Extents

static void look_at_extents(text_line& t)
{
    t.glyphs_shown = 0;
    t.s.face_index = update_extent_fragment(t.w, &view, t.position);
    t.display_table = noninteractive ? nil : display_table_for_face(t.w, t.s.face_index);
}

static void skip_invisible_text(text_line& t)
{
    line_writer& s = t.s;
    int end = std::clamp(view.end, t.position + 1, t.b->zv_char);
    if (view.flags.invisible_ellipses) {
        view.flags.invisible_ellipses = false;
        view.flags.ellipses_pending = true;
        s.position = t.position;
        append_built_in_glyph(s, built_in_glyph::invisible_text);
    }
    s.hidden_columns = std::max(s.hidden_columns - (end - t.position), 0);
    pass_hidden_text(t, end);
}

static void add_margin_glyph(text_line& t, const glyph_block& entry, Dynarr<margin_glyph>*& glyphs)
{
    if (!glyphs)
        glyphs = dynarr_create<margin_glyph>();
    glyphs->append({entry.glyph, entry.extent, t.s.face_index, 0, margin_place::none});
}

// Add the glyphs of the extents that end here, then of those that begin here.
static bool add_extent_glyphs(text_line& t)
{
    int ending = view.end_glyphs.cur, count = ending + view.begin_glyphs.cur;
    for (; t.glyphs_shown < count; ++t.glyphs_shown) {
        int i = t.glyphs_shown;
        bool ends = i < ending;
        const glyph_block& entry = ends ? view.end_glyphs[i] : view.begin_glyphs[i - ending];
        auto flags = extent_root_ancestor(as<extent>(entry.extent))->flags;
        if ((ends ? flags.end_glyph_layout : flags.begin_glyph_layout) != glyph_layout::text)
            add_margin_glyph(t, entry,
                             ends ? t.line->right_margin_glyphs : t.line->left_margin_glyphs);
        else if (!append_glyph_cell(t.s, entry.glyph, entry.extent, false))
            return false;
    }
    return true;
}

// ---- Ends of lines

static void add_line_end_cell(text_line& t, int position)
{
    line_writer& s = t.s;
    s.position = position;
    if (s.scroll_start && position > t.start) {
        bool all_hidden = s.hidden_columns > 0;
        s.hidden_columns = 0;
        append_scroll_glyph(s, all_hidden ? position : position - 1);
        if (all_hidden)
            return;
    }
    s.use_font();
    s.append(rune_kind::character, s.ops->eol_cursor_width_op()).character.code = '\n';
}

// Add the glyph that stands for hidden text. Return false if the buffer shows none, or none fits.
static bool add_hidden_text_mark(text_line& t)
{
    if (t.b->selective_display_ellipses == nil)
        return false;
    int runes = t.s.runes->cur;
    t.s.position = t.position;
    t.s.at_line_end = true;
    append_built_in_glyph(t.s, built_in_glyph::invisible_text);
    return t.s.runes->cur > runes;
}

static void end_at_newline(text_line& t)
{
    int newline = t.position;
    t.s.max_pixpos += t.line_end_width;
    t.next = newline + 1;
    if (t.hidden_indentation) {
        int shown = skip_indented_lines(t, t.next);
        if (shown > t.next) {
            // The hidden lines may be the last ones, without a final newline. Then no line follows, and t.next must be
            // past the end of the text.
            t.next = is_line_start(t.b, shown) ? shown : shown + 1;
            if (t.s.cursor == cursor_search::by_position && t.s.cursor_position < t.next)
                t.s.cursor = cursor_search::next_rune;
            if (add_hidden_text_mark(t))
                return;
        }
    }
    add_line_end_cell(t, newline);
}

// End the line at a carriage return, which hides the text after it.
static void end_at_return(text_line& t)
{
    int end = find_line_end_position(t.b, t.position, t.b->zv_char, 1);
    t.s.max_pixpos += t.line_end_width;
    if (t.s.cursor == cursor_search::by_position && t.s.cursor_position < end)
        t.s.cursor = cursor_search::next_rune;
    bool marked = add_hidden_text_mark(t);
    t.next = end + 1;
    if (!marked || (t.s.cursor == cursor_search::by_position && t.s.cursor_position == end)) {
        t.s.face_index = default_face_index;
        t.s.hidden_columns = t.s.scroll_start = 0;
        add_line_end_cell(t, end);
    }
}

static void end_at_text_end(text_line& t)
{
    t.next = t.b->zv_char + 1;
    if (!t.shows_text)
        return;
    t.s.max_pixpos += t.line_end_width;
    t.s.face_index = default_face_index;
    add_line_end_cell(t, t.b->zv_char);
}

// End a line whose text does not fit, with a truncation or continuation glyph.
static void end_when_full(text_line& t)
{
    line_writer& s = t.s;
    s.max_pixpos += t.line_end_width;
    s.position = t.position;
    s.face_index = default_face_index;
    if (!t.truncates) {
        t.next = t.position;
        if (s.runes->cur == 0 && s.pending->cur == 0)
            ++t.next; // no character fits: skip one, to avoid an endless loop
        else if (s.pending->cur == 0)
            t.rest->glyphs_shown = t.glyphs_shown;
        t.rest->cursor = s.cursor == cursor_search::next_rune;
        s.cursor = cursor_search::ended;
    } else {
        bool char_partly_shown = s.pending->cur > 0;
        if (char_partly_shown) // the truncation glyph stands for the text after this character
            ++s.position;
        s.pending->clear();
        t.next = scan_to_newline_quiet(t.b, t.position, 1);
        if (t.next == t.b->zv_char && !is_line_start(t.b, t.next))
            ++t.next;
        s.end_position = t.next - 1;
        bool has_cursor = s.cursor == cursor_search::next_rune ||
                          (s.cursor == cursor_search::by_position && s.cursor_position < t.next);
        s.cursor = has_cursor ? cursor_search::next_rune : cursor_search::ended;
    }
    int mark = s.runes->cur;
    append_built_in_glyph(s,
                          t.truncates ? built_in_glyph::truncation : built_in_glyph::continuation);
    if (mark < s.runes->cur)
        (*s.runes)[mark].takes_cursor = false;
}

// ---- Characters

static bool add_tab(text_line& t)
{
    line_writer& s = t.s;
    Lisp_Object width = t.b->tab_width;
    int columns = is_integer(width) ? unbox_int(width) : 0;
    if (columns < 1 || columns > 1000)
        columns = 8;
    if (s.hidden_columns > 0) {
        int covered = columns - (t.start_column - s.hidden_columns) % columns;
        bool ends = covered <= s.hidden_columns;
        skip_scrolled_columns(s, covered);
        if (ends)
            return true;
    } else if (s.scroll_start) {
        append_scroll_glyph(s, t.position - 1);
    }
    int room = s.room();
    if (room < 0 || (room == 0 && t.truncates))
        return false;
    // Tab stops count from the start of the buffer line. If the line is scrolled, the window's first column shows a
    // glyph, and the second one shows the buffer line's column START_COLUMN.
    int origin = t.line->edges.left_in - std::max(t.start_column - 1, 0) * s.column_width;
    int stop_width = columns * s.column_width;
    int left = stop_width - (s.pixpos - origin) % stop_width;
    if (room > 0)
        append_blank_cell(s, std::min(left, room));
    if (left > room)
        s.pending->append(
            {room > 0 ? pending_item::rest_of_tab : pending_item::tab, left - room, nil});
    return left <= room;
}

// Return a table of the bytes that are shown unchanged. Newlines and carriage returns never are.
static const unsigned char* plain_bytes(const text_line& t)
{
    int printable_from = t.shows_letters ? 256 : t.printable_from;
    static constinit unsigned char plain[256]{};
    static constinit int made_for = -1;
    if (made_for != printable_from) {
        for (int byte = 0; byte < 256; ++byte)
            plain[byte] = byte != '\n' && byte != '\r' &&
                          ((byte >= ' ' && byte < 127) || byte >= printable_from);
        made_for = printable_from;
    }
    return plain;
}

// Add a run of characters that are shown unchanged, lie next to each other in memory, have the same
// face, and fit. Nearly all text is added here.
static void add_plain_run(text_line& t)
{
    line_writer& s = t.s;
    s.use_font();
    const unsigned char* plain = plain_bytes(t);
    if (s.font.proportional || s.font.no_font || !plain[text_byte(t.b, t.position)])
        return;
    const buffer_text_store* text = t.b->text;
    int end = std::min(view.end, t.b->zv_char);
    if (t.position < text->gap_start)
        end = std::min(end, text->gap_start);
    int width = s.font.width, count = std::min(end - t.position, s.room() / width);
    if (count <= 0)
        return;

    dynarr_grow_to(s.runes, s.runes->cur + count);
    screen_cell* first = s.runes->data + s.runes->cur;
    const unsigned char* bytes = text_address(text, t.position);
    int i = 0, x = s.pixpos;
    for (; i < count && plain[bytes[i]]; ++i, x += width) {
        screen_cell& cell = first[i]; // assigning each member separately is faster
        cell.face_index = s.face_index;
        cell.x_pixel = int16_t(x);
        cell.pixel_width = int16_t(width);
        cell.text_pos = t.position + i;
        cell.end_text_pos = 0;
        cell.takes_cursor = true;
        cell.kind = rune_kind::character;
        cell.character.code = bytes[i];
    }
    // Leave the last character to add_text_letter if a combining mark may follow it.
    if (i > 0 && t.shows_letters && may_begin_letter(t.b, t.position + i - 1)) {
        --i;
        x -= width;
    }
    if (s.cursor == cursor_search::by_position && s.cursor_position - t.position < i &&
        s.cursor_position >= t.position) {
        s.cursor_rune = s.runes->cur + s.cursor_position - t.position;
        s.cursor = cursor_search::ended;
    }
    s.runes->cur += i;
    s.runes->high_water = std::max(s.runes->high_water, s.runes->cur);
    s.pixpos = x;
    t.position += i;
}

static bool add_character(text_line& t, int c)
{
    line_writer& s = t.s;
    if (t.display_table != nil)
        if (Lisp_Object entry = as_vector(t.display_table).contents[c]; entry != nil)
            return add_display_table_entry(s, entry);
    if (c >= t.printable_from)
        return add_char_rune(s, c);
    if (c == '\t')
        return add_tab(t);
    if (c < ' ' || c == 127)
        return t.octal_controls ? add_octal_escape(s, c) : add_control_char(s, c);
    return c < 128 ? add_char_rune(s, c) : add_octal_escape(s, c);
}

// C is the byte at the current position. If a printable letter of several bytes starts there, add the letter, and set
// END to the position after it. Otherwise, add only C.
static bool add_text_letter(text_line& t, int c, int& end)
{
    line_writer& s = t.s;
    char buffer[longest_letter];
    std::string_view bytes = letter_bytes(t.b, t.position, buffer);
    letter_size letter = first_letter(s, bytes);
    if (letter.bytes == 1)
        return add_character(t, c);
    end = t.position + letter.bytes;
    if (s.cursor == cursor_search::by_position && t.position < s.cursor_position &&
        s.cursor_position < end)
        s.cursor = cursor_search::next_rune;
    s.end_position = end - 1;
    bool fits = add_letter(s, bytes.substr(0, size_t(letter.bytes)), letter.columns);
    s.end_position = 0;
    return fits;
}

// Add what did not fit on the previous line. Return false if it does not fit on this one either.
static bool add_pending_rest(text_line& t, const pending_items& items)
{
    bool is_prompt = items[0].kind == pending_item::prompt_byte;
    t.s.position = is_prompt ? 0 : t.position;
    if (!add_pending_items(t.s, items))
        return false;
    if (!is_prompt)
        ++t.position;
    return true;
}

static line_end fill_line(text_line& t, const line_rest& before)
{
    line_writer& s = t.s;
    const buffer* b = t.b;
    if (t.hidden_indentation && is_line_start(b, t.position))
        pass_hidden_text(t, skip_indented_lines(t, t.position));
    look_at_extents(t);
    if (before.cursor)
        s.cursor = cursor_search::next_rune;
    if (!view.flags.invisible) {
        t.glyphs_shown = before.glyphs_shown;
        if (before.items.cur > 0 && !add_pending_rest(t, before.items))
            return line_end::full;
    }
    for (;;) {
        if (t.position >= view.end && t.position > view.pos)
            look_at_extents(t);
        if (view.flags.invisible && t.position < b->zv_char) {
            skip_invisible_text(t);
            continue;
        }
        s.position = t.position;
        if (view.pos == t.position && !add_extent_glyphs(t))
            return line_end::full;
        if (t.position >= b->zv_char)
            return line_end::text_end;

        if (t.display_table == nil && !(s.hidden_columns | s.scroll_start) &&
            s.cursor != cursor_search::next_rune) {
            int before = t.position;
            add_plain_run(t);
            if (t.position > before) {
                t.glyphs_shown = 0;
                continue;
            }
        }
        int c = text_byte(b, t.position);
        bool has_entry = t.display_table != nil && as_vector(t.display_table).contents[c] != nil;
        if (c == '\n' && !has_entry) {
            end_at_newline(t);
            return line_end::newline;
        }
        if (c == '\r' && t.return_hides_rest && !has_entry) {
            end_at_return(t);
            return line_end::newline;
        }
        int end = t.position + 1;
        bool may_be_letter = t.shows_letters && !has_entry && may_begin_letter(b, t.position);
        if (!(may_be_letter ? add_text_letter(t, c, end) : add_character(t, c)))
            return line_end::full;
        t.glyphs_shown = 0;
        // Usually, this only moves to END. But if the character has the cursor and no rune was added for it, the next
        // rune gets the cursor.
        pass_hidden_text(t, end);
    }
}

// ---- The whole line

static bool is_white(const screen_cell& cell)
{
    return cell.kind == rune_kind::blank ||
           (cell.kind == rune_kind::character &&
            (cell.character.code == ' ' || cell.character.code == '\n'));
}

static void set_white_edges(screen_line* line, const Dynarr<screen_cell>& runes)
{
    auto end_of = [](const screen_cell& cell) { return cell.x_pixel + cell.pixel_width; };
    line->edges.left_white = line->edges.right_white = line->edges.left_in;
    for (int i = 0; i < runes.cur && is_white(runes[i]); ++i)
        line->edges.left_white = end_of(runes[i]);
    for (int i = runes.cur; i > 0; --i)
        if (!is_white(runes[i - 1])) {
            line->edges.right_white = end_of(runes[i - 1]);
            break;
        }
}

static text_line begin_line(window* w, screen_line* line, int start, int start_column,
                            line_rest* rest)
{
    buffer* b = as<buffer>(w->shown_buffer);
    Dynarr<screen_cell>* runes = display_block_of_kind(line, block_kind::text)->runes;
    runes->clear();
    bool truncates = window_truncates_lines(w);
    int line_end_width = built_in_glyph_width(w, truncates ? built_in_glyph::truncation
                                                           : built_in_glyph::continuation);
    text_line t{
        .w = w,
        .b = b,
        .line = line,
        .start = start,
        .position = start,
        .shows_text = !is_inactive_minibuffer(w) || minibuffers_are_synchronized(b),
        .truncates = truncates,
        .octal_controls = b->ctl_arrow == nil,
        .printable_from = first_printable_code(b),
        .shows_letters = shows_letters(b),
        .start_column = start_column,
        .line_end_width = line_end_width,
        .rest = rest,
        .s = line_writer(w, runes, line->edges.left_in, line->edges.right_in - line_end_width,
                         &rest->items),
    };
    set_selective_display(t);
    t.s.hidden_columns = start_column;
    t.s.scroll_start = start_column > 0 ? start : 0;
    view.object = to_lisp(b);
    view.frame = w->owner_frame;
    view.flags = {};
    return t;
}

static int build_text_block(window* w, screen_line* line, int start, int start_column,
                            line_rest* rest, line_kind kind)
{
    static constinit line_rest before{};
    before.clear();
    std::swap(before, *rest);
    text_line t = begin_line(w, line, start, start_column, rest);
    if (kind == DESIRED_LINES)
        look_for_cursor(t, cursor_position_in(w));

    switch (t.shows_text ? fill_line(t, before) : line_end::text_end) {
    case line_end::newline:
        break;
    case line_end::text_end:
        end_at_text_end(t);
        break;
    case line_end::full:
        end_when_full(t);
        break;
    }

    const Dynarr<screen_cell>& runes = *t.s.runes;
    screen_block* block = display_block_of_kind(line, block_kind::text);
    block->start_pixel = line->edges.left_in;
    block->end_pixel = runes.cur ? runes[runes.cur - 1].x_pixel + runes[runes.cur - 1].pixel_width
                                 : block->start_pixel;
    set_white_edges(line, runes);
    store_line_height(t.s, line);
    line->cursor_rune = t.s.cursor_rune;
    line->end_bufpos = std::min(t.next - 1, t.b->zv_char);
    // A prompt as wide as the window leaves no room for text: then END_BUFPOS is before START.
    line->char_count = t.truncates
                           ? column_at_position(t.b, std::max(line->end_bufpos, start), false)
                           : line->end_bufpos - start;
    return t.next;
}

line_edges compute_window_margin_bounds(window* w, bool modeline)
{
    line_edges edges{};
    edges.left_out = w->left_px + window_left_edge_reserve_width(w, modeline);
    edges.left_in = edges.left_out + window_left_margin_pixel_width(w);
    edges.right_out = w->left_px + w->width_px - window_right_edge_reserve_width(w, modeline);
    edges.right_in = edges.right_out - window_right_margin_pixel_width(w);
    return edges;
}

// Draw the overlay arrow over the beginning of the text, and return its width.
static int add_overlay_arrow(window* w, screen_line* line)
{
    pending_items none{};
    screen_block* block = display_block_of_kind(line, block_kind::arrow_overlay);
    block->runes->clear();
    line_writer s(w, block->runes, line->edges.left_in, line->edges.right_in, &none);
    if (is_string(overlay_arrow_string)) {
        std::string_view text(as_string(overlay_arrow_string).data,
                              size_t(as_string(overlay_arrow_string).size));
        for (letter_size letter; !text.empty(); text.remove_prefix(size_t(letter.bytes))) {
            letter = first_letter(s, text);
            if (!add_letter(s, text.substr(0, size_t(letter.bytes)), letter.columns))
                break;
        }
    } else {
        append_glyph_cell(s, overlay_arrow_string, nil, true);
    }
    block->start_pixel = line->edges.left_in;
    block->end_pixel = s.pixpos;
    return s.pixpos - line->edges.left_in;
}

static bool has_overlay_arrow(const window* w, int start)
{
    return is<marker>(overlay_arrow_position) &&
           as<marker>(overlay_arrow_position)->owner == as<buffer>(w->shown_buffer) &&
           marker_char_pos(as<marker>(overlay_arrow_position)) == start &&
           (is_string(overlay_arrow_string) || is_glyph(overlay_arrow_string));
}

int generate_window_line(window* w, screen_line* line, int start, int start_column, line_rest* rest,
                         line_kind kind)
{
    if (line->block_list)
        line->block_list->clear();
    free_margin_glyphs(line);
    line->is_modeline = false;

    int next = build_text_block(w, line, start, start_column, rest, kind);
    line->bufpos = start;
    line->end_bufpos = std::max(line->end_bufpos, start);
    int arrow_width = has_overlay_arrow(w, start) ? add_overlay_arrow(w, line) : 0;
    if (line->left_margin_glyphs)
        layout_left_margin(w, line, arrow_width);
    if (line->right_margin_glyphs)
        layout_right_margin(w, line);
    w->last_line_end = next;
    return next;
}

// ---- Widths of texts

static int text_width(console_type_ops* ops, face_cache_element* face, std::string_view text)
{
    return ops->text_width_op(face, reinterpret_cast<const unsigned char*>(text.data()),
                              int(text.size()));
}

int text_width_in_window_face(window* w, int face_index, std::string_view text)
{
    if (noninteractive || is_stream_frame(frame_of(w))) // there are no fonts
        return int(text.size());
    face_cache_font(w, face_index);
    return text_width(frame_of(w)->type_ops, &(*w->face_cache)[face_index], text);
}

int text_width_in_frame_face(frame* f, Lisp_Object face, std::string_view text)
{
    window* w = as<window>(f->selected_win);
    return text_width_in_window_face(w, face_cache_index_for_face(w, face), text);
}
