// Fills a block of a screen line with runes, from left to right.
//
// The functions that add runes return false when the line is full. If only a part of a character
// fits, they store the rest in `pending', and the next line starts with it.
#pragma once

#include "console/console_type.hpp"
#include "display/window.hpp"
#include "text/text.hpp"

#include <climits>
#include <string_view>

// The size of a face's characters in a window.
struct font_measures {
    int ascent, descent, width;
    bool proportional; // characters differ in width
    bool no_font;      // the face has no font: each one-byte character is drawn as "~"
};
font_measures measure_face(window* w, int face_index);

// Which of the runes still to be added gets the cursor: none, the one at cursor_position, or the next one.
enum class cursor_search { ended, by_position, next_rune };

struct line_writer {
    window* w;
    console_type_ops* ops;
    Dynarr<screen_cell>* runes;
    pending_items* pending;

    int face_index = default_face_index;
    int position = 0;     // buffer position of the runes being added
    int end_position = 0; // if a rune stands for several characters: the last one's position
    int pixpos;           // pixel where the next rune starts
    int max_pixpos;       // no rune ends after this pixel; INT_MAX: no limit
    int column_width;     // of a character of the default face

    cursor_search cursor = cursor_search::ended;
    int cursor_position = 0;
    int cursor_rune = -1;          // index of the rune with the cursor, once it was found
    bool within_character = false; // adding a character's later runes, which get no cursor
    bool at_line_end = false;      // cut a glyph that does not fit; do not move it to the next line

    // A window that is scrolled horizontally shows one glyph for the text off its left edge.
    int hidden_columns = 0; // columns of this text that are still to be skipped
    int scroll_start = 0;   // start of this text if its glyph must still be added, otherwise 0

    int max_ascent = 0, max_descent = 0;
    int max_height = 0; // of glyphs without a baseline

    int measured_face = -1;
    font_measures font;

    line_writer(window* w, Dynarr<screen_cell>* runes, int start_pixel, int max_pixel,
                pending_items* pending);
    void use_font()
    {
        if (face_index != measured_face)
            measure();
    }
    void measure();
    int letter_width(std::string_view bytes, int columns);
    int room() const { return max_pixpos - pixpos; }
    screen_cell& append(rune_kind kind, int width);
};

// If the next COLUMNS columns are scrolled off the left edge, skip them and return true. After the
// last hidden column, add the hscroll glyph. OF_TEXT is false for columns of an extent's glyph.
bool skip_scrolled_columns(line_writer& s, int columns, bool of_text = true);

bool add_char_rune(line_writer& s, int character);
letter_size first_letter(const line_writer& s, std::string_view text);
bool add_letter(line_writer& s, std::string_view bytes, int columns);
void append_blank_cell(line_writer& s, int width);
bool append_glyph_cell(line_writer& s, Lisp_Object glyph, Lisp_Object extent, bool cursor_allowed);
bool append_built_in_glyph(line_writer& s, built_in_glyph which, bool cursor_allowed = true);
bool add_control_char(line_writer& s, int character);
bool add_octal_escape(line_writer& s, int character);
bool add_display_table_entry(line_writer& s, Lisp_Object entry);
bool add_pending_items(line_writer& s, const pending_items& items);
void append_scroll_glyph(line_writer& s, int end); // in place of the text from scroll_start to END

int built_in_glyph_width(window* w, built_in_glyph which);
void raise_line_height(line_writer& s, Lisp_Object glyph, int ascent, int descent);
void store_line_height(const line_writer& s, screen_line* line);

// Add the glyphs in the margins (margins.cpp).
void layout_left_margin(window* w, screen_line* line, int arrow_width);
void layout_right_margin(window* w, screen_line* line);
