// Drawing lines on a terminal. One cell of the screen counts as one pixel. The row of a line is its
// baseline_y - 1.

#include "console/tty_console.hpp"
#include "core/errors.hpp"
#include "core/start_up.hpp"
#include "display/color_font.hpp"
#include "display/face.hpp"
#include "display/frame.hpp"
#include "display/glyph.hpp"
#include "display/image.hpp"
#include "display/redisplay.hpp"
#include "text/buffer.hpp"
#include "text/columns.hpp"
#include "text/letters.hpp"

#include <algorithm>
#include <string_view>
#include <utility>

static const console* console_of(const window* w)
{
    return console_of(frame_of(w));
}

int tty_text_width(face_cache_element*, const unsigned char* text, int count)
{
    return columns_of_text({reinterpret_cast<const char*>(text), size_t(count)});
}
int tty_line_width()
{
    return 1;
}

// ---- Faces. They are on only while text is written in them.

namespace {
struct look {
    uint8_t attributes; // face_attribute
    Lisp_Object foreground, background;

    bool has(face_attribute attribute) const { return attributes & attribute; }
    bool operator==(const look&) const = default;
};
} // namespace

static bool is_color(Lisp_Object x)
{
    return is<color_instance>(x) && x != null_color_instance;
}

static void select_color(const console* c, Lisp_Object color,
                         Lisp_Object tty_color_strings::* which)
{
    if (!is_color(color))
        return;
    Lisp_Object text = tty_color_of(color).*which;
    if (is_string(text))
        tty_put_escape(c, {as_string(text).data, size_t(as_string(text).size)});
}

// Removes the attributes that would take up room on the screen, and so move the text.
static look without_glitches(look face, const tty_capabilities& can)
{
    if (can.attributes_glitch)
        face.attributes = 0;
    else if (can.underline_glitch)
        face.attributes &= ~attribute_underline;
    return face;
}

static void turn_on(const console* c, look face)
{
    const tty_capabilities& can = tty_data(c)->can;
    face = without_glitches(face, can);
    if (face.has(attribute_highlight))
        tty_emit_capability(c, can.bold_on);
    if (face.has(attribute_blinking))
        tty_emit_capability(c, can.blink_on);
    if (face.has(attribute_dim))
        tty_emit_capability(c, can.dim_on);
    if (face.has(attribute_underline))
        tty_emit_capability(c, can.underline_on);
    if (face.has(attribute_reverse)) {
        tty_emit_capability(c, can.standout_on);
        std::swap(face.foreground, face.background);
    }
    select_color(c, face.foreground, &tty_color_strings::foreground);
    select_color(c, face.background, &tty_color_strings::background);
}

static void turn_off(const console* c, look face)
{
    const tty_capabilities& can = tty_data(c)->can;
    face = without_glitches(face, can);
    if (face.has(attribute_reverse))
        tty_emit_capability(c, can.standout_off);
    if (face.has(attribute_underline))
        tty_emit_capability(c, can.underline_off);
    if (face.has(attribute_highlight) || face.has(attribute_dim) || face.has(attribute_blinking) ||
        is_color(face.foreground) || is_color(face.background))
        tty_emit_capability(c, can.all_attributes_off);
}

static look look_of(const window* w, int face_index)
{
    const face_cache_element& element = (*w->face_cache)[face_index];
    return {element.attribute_bits, element.fg_color, element.bg_color};
}

static look default_look_of(frame* f)
{
    auto value = [f](face_property property) {
        return instantiate_face_property(default_face_object, property, unbound_marker, to_lisp(f),
                                         errb_mode::quiet, false, 0);
    };
    look result{0, value(face_property::foreground), value(face_property::background)};
    for (face_property property :
         {face_property::reverse, face_property::underline, face_property::dim,
          face_property::blinking, face_property::highlight}) {
        Lisp_Object on = value(property);
        if (on != nil && on != unbound_marker)
            result.attributes |= attribute_of(property);
    }
    return result;
}

// ---- Blanks

static void blank_rows(const console* c, const look& face, int x, int y, int width, int height,
                       bool to_line_end)
{
    if (width <= 0 || height <= 0)
        return;
    bool clears = to_line_end && tty_data(c)->can.clear_line_end;
    tty_set_logical_cursor(c, y, x);
    turn_on(c, face);
    for (int row = y; row < y + height; ++row) {
        tty_set_logical_cursor(c, row, x);
        if (clears)
            tty_clear_line_end(c);
        else
            tty_put_blanks(c, width);
    }
    turn_off(c, face);
    tty_set_logical_cursor(c, y, x);
}

// A line may be taller than its text (`minimum-line-ascent').
static void blank_around_text(const window* w, const screen_line& line, int start, int end)
{
    const console* c = console_of(w);
    look face = look_of(w, default_face_index);
    int top = line.baseline_y - line.line_ascent;
    blank_rows(c, face, start, top, end - start, line.line_ascent - 1, false);
    blank_rows(c, face, start, line.baseline_y, end - start, line.line_descent, false);
}

// ---- Text

static void draw_text(window* w, int row, int column, int face_index, std::string_view text,
                      int columns)
{
    if (text.empty())
        return;
    const console* c = console_of(w);
    look face = look_of(w, face_index);
    tty_set_logical_cursor(c, row, column);
    turn_on(c, face);
    tty_put_characters(c, text, columns);
    turn_off(c, face);
}

// Neighbouring runes of one face, which are written together.
static Dynarr<char> run_text;

// Prompts, modelines and glyphs may hold control characters and stray UTF-8 bytes, which must not reach the terminal.
static void append_character(const window* w, int code)
{
    bool is_control = (code & 0x7f) < ' ' || code == 127;
    bool is_partial = code >= 128 && code < first_printable_code(as<buffer>(w->shown_buffer));
    if (code == '\n' || code == '\t')
        run_text.append(' ');
    else if (is_control || is_partial)
        run_text.append('?');
    else if (code < 128)
        run_text.append(char(code));
    else // in UTF-8, it has two bytes
        for (char c : text_from_latin_1(std::string(1, char(code))))
            run_text.append(c);
}

static std::string_view glyph_text(window* w, const screen_cell& rune)
{
    Lisp_Object image =
        glyph_instance_in_window(rune.glyph.glyph, to_lisp(w), true, errb_mode::quiet);
    if (!is<image_instance>(image) || as<image_instance>(image)->instance_type != image_type::text)
        return {};
    const lisp_string& text = as_string(as<image_instance>(image)->text.text_string);
    return {text.data, size_t(text.size)};
}

static void append_repeated(char c, int count)
{
    while (count-- > 0)
        run_text.append(c);
}

// The columns of TEXT from START up to END, with blanks for a wide letter that is cut.
static void append_columns(const window* w, std::string_view text, int start, int end)
{
    int column = 0;
    for (letter_size letter; !text.empty() && column < end;
         text.remove_prefix(size_t(letter.bytes))) {
        letter = first_letter(text);
        int next = column + letter.columns;
        if (column < start || next > end)
            append_repeated(' ', std::min(next, end) - std::max(column, start));
        else if (letter.bytes == 1)
            append_character(w, (unsigned char)text[0]);
        else
            run_text.append(text.data(), letter.bytes);
        column = next;
    }
    append_repeated(' ', end - std::max(column, start));
}

// Appends the text of RUNE to run_text, without the first CUT columns.
static void append_rune(window* w, const screen_cell& rune, int cut)
{
    int width = rune.pixel_width;
    if (rune.kind == rune_kind::letter && !cut) {
        std::string_view bytes = letter_text(rune);
        run_text.append(bytes.data(), int(bytes.size()));
    } else if (rune.kind == rune_kind::character && !cut) {
        append_character(w, rune.character.code);
        append_repeated(' ', width - 1);
    } else if (rune.kind == rune_kind::glyph) {
        append_columns(w, glyph_text(w, rune), rune.glyph.offset + cut, rune.glyph.offset + width);
    } else {
        append_repeated(rune.kind == rune_kind::horizontal_line ? '-' : ' ', width - cut);
    }
}

static bool is_line_end(const screen_cell& rune)
{
    return rune.kind == rune_kind::character && rune.character.code == '\n';
}

void tty_draw_block(window* w, screen_line* line, int block, int first, int end, int start_pixel,
                    int, int, int)
{
    const Dynarr<screen_cell>& runes = *(*line->block_list)[block].runes;
    if (end < 0)
        end = runes.cur;
    int row = line->baseline_y - 1, column = start_pixel, run_end = 0,
        face_index = default_face_index;
    auto write_run = [&] {
        draw_text(w, row, column, face_index, {run_text.data, size_t(run_text.cur)},
                  run_end - column);
        run_text.clear();
    };
    for (int i = first; i < end; ++i) {
        const screen_cell& rune = runes[i];
        int face = is_line_end(rune) ? default_face_index : rune.face_index;
        if (face != face_index || rune.x_pixel != run_end) {
            write_run();
            column = std::max<int>(start_pixel, rune.x_pixel);
            face_index = face;
        }
        append_rune(w, rune, std::clamp(start_pixel - rune.x_pixel, 0, int(rune.pixel_width)));
        run_end = rune.x_pixel + rune.pixel_width;
    }
    write_run();
    if (line->line_ascent + line->line_descent > 1 && first < end)
        blank_around_text(w, *line, std::max<int>(start_pixel, runes[first].x_pixel), run_end);
}

void tty_draw_vertical_divider(window* w, bool)
{
    int column = w->left_px + window_left_edge_reserve_width(w, false) - 1;
    int bottom = w->top_px + w->height_px - window_bottom_edge_reserve_height(w);
    for (int row = w->top_px + window_top_edge_reserve_height(w); row < bottom; ++row)
        draw_text(w, row, column, default_face_index, "|", 1);
    draw_text(w, bottom, column, modeline_face_index, "|", 1);
}

// ---- Clearing

void tty_blank_rectangle(Lisp_Object window_or_frame, int face_index, int x, int y, int width,
                         int height)
{
    if (is_frame(window_or_frame))
        window_or_frame = as<frame>(window_or_frame)->selected_win;
    window* w = as<window>(window_or_frame);
    bool to_line_end = window_touches_left_edge(w) && window_touches_right_edge(w) &&
                       x + width >= frame_of(w)->cols;
    blank_rows(console_of(w), look_of(w, face_index), x, y, width, height, to_line_end);
}

void tty_blank_window_bottom(window* w, int top, int bottom)
{
    int left = w->left_px + window_left_edge_reserve_width(w, false);
    int right = w->left_px + w->width_px - window_right_edge_reserve_width(w, false);
    blank_rows(console_of(w), look_of(w, default_face_index), left, top, right - left, bottom - top,
               window_touches_right_edge(w));
}

void tty_erase_screen(frame* f)
{
    const console* c = console_of(f);
    tty_console_data* tty = tty_data(c);
    if (!tty->can.clear_screen) {
        print_to_stderr("Not yet.\n");
        return;
    }
    look face = default_look_of(f);
    // The screen can be cleared wherever the terminal's cursor is, so do not let the output move it first.
    tty->cursor_x = tty->real_cursor_x;
    tty->cursor_y = tty->real_cursor_y;
    turn_on(c, face);
    tty_emit_capability(c, tty->can.clear_screen);
    tty->cursor_x = tty->cursor_y = tty->real_cursor_x = tty->real_cursor_y = 0;
    turn_off(c, face);
}

// ---- After a batch of output, and before the terminal is given back

void tty_finish_output(device* d)
{
    if (!d->in_editor_modes) // another program has the terminal
        return;
    const console* c = as<console>(d->console);
    int column, baseline;
    if (is_frame(d->selected_frame) &&
        locate_frame_cursor(as<frame>(d->selected_frame), &column, &baseline))
        tty_set_logical_cursor(c, baseline - 1, column);
    tty_sync_cursor(c);
    tty_flush_output(c);
}

void tty_park_cursor_at_bottom(const console* c)
{
    Lisp_Object frame =
        c->selected_device == nil ? nil : as<device>(c->selected_device)->selected_frame;
    if (frame == nil)
        return;
    const ::frame* f = as<::frame>(frame);
    // Row f->rows is just below the screen. A terminal that is told to go there goes to its last row.
    if (f->cols != 0 && f->minibuf_win != nil)
        tty_blank_rectangle(f->minibuf_win, default_face_index, 0, f->rows, f->cols, 1);
    tty_set_logical_cursor(c, f->rows, 0);
    tty_sync_cursor(c);
    tty_flush_output(c);
}
