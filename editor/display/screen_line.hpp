// A line of a window as it is drawn: blocks of runes. A rune is one character, glyph, blank or
// horizontal line. Clearing an array of lines or blocks does not free the arrays in its elements:
// later lines reuse them.
#pragma once

#include "core/dynarr.hpp"
#include "core/object.hpp"
#include "text/letters.hpp"

#include <cstring>
#include <string_view>

enum class rune_kind : uint8_t { blank, character, letter, glyph, horizontal_line };

struct screen_cell {
    int32_t face_index; // in the window's face cache
    int16_t x_pixel, pixel_width;
    // Position in the buffer, or index from 1 in a modeline; 0: not from a text; -1: in a margin.
    int32_t text_pos;
    int32_t end_text_pos;
    // False for all runes of a character but the first, and for truncation and continuation glyphs.
    bool takes_cursor;
    rune_kind kind;
    union {
        struct {
            int32_t code;
        } character;
        struct {                        // a character of several bytes
            char bytes[longest_letter]; // padded with 0
        } letter;
        struct {
            Lisp_Object glyph, extent;
            int32_t offset; // pixels cut off at its left side
        } glyph;
        struct {
            int32_t thickness, offset;
        } line;
    };
};

inline std::string_view letter_text(const screen_cell& cell)
{
    return {cell.letter.bytes, strnlen(cell.letter.bytes, longest_letter)};
}

enum class block_kind : int32_t {
    text,
    left_outer_margin,
    left_inner_margin,
    right_inner_margin,
    right_outer_margin,
    arrow_overlay,
};

struct screen_block {
    block_kind type;
    int32_t start_pixel, end_pixel;
    Dynarr<screen_cell>* runes;
};

// Where a glyph beside the text is shown. The first word of each name is the area of the margin (see
// margins.cpp), the second is the glyph's layout: `outside-margin', `inside-margin' or `whitespace'.
enum class margin_place : uint8_t {
    none, // no room for it
    outer_outside,
    outer_inside,
    outer_whitespace,
    inner_inside,
    inner_whitespace,
};
struct margin_glyph {
    Lisp_Object glyph, extent;
    int32_t face_index, width;
    margin_place place;
};

struct line_edges {
    int32_t left_out, left_in, left_white, right_white, right_in, right_out;
};

struct screen_line {
    int16_t baseline_y;
    uint16_t line_ascent, line_descent;
    uint16_t clipped_height; // pixels cut off at the bottom of the text area
    int32_t bufpos, end_bufpos;
    int32_t char_count;
    int32_t cursor_rune = -1; // index of the rune with the text cursor; -1: not on this line
    line_edges edges;
    bool is_modeline;
    Dynarr<screen_block>* block_list;
    Dynarr<margin_glyph>* left_margin_glyphs;
    Dynarr<margin_glyph>* right_margin_glyphs;
};

inline const screen_cell* cell_with_cursor(const screen_line& line)
{
    return line.cursor_rune < 0 ? nullptr : &(*(*line.block_list)[0].runes)[line.cursor_rune];
}

using screen_lines = Dynarr<screen_line>;
extern screen_lines motion_lines; // shared by all windows

// Something that the next line must show first: it did not fit on the line before, or belongs to a
// minibuffer's prompt.
struct pending_item {
    enum {
        character,
        string_byte, // of a display table
        prompt_byte, // of a minibuffer's prompt
        tab,
        rest_of_tab,
        glyph,
    } kind;
    int32_t value; // a character or byte; for tabs, the width in pixels
    Lisp_Object glyph_object;
};
using pending_items = Dynarr<pending_item>;
struct line_rest {
    pending_items items;
    int32_t glyphs_shown; // how many glyphs at the next line's start were already shown
    bool cursor;          // whether the next line's first rune shows the cursor

    bool empty() const { return items.cur == 0 && glyphs_shown == 0 && !cursor; }
    void clear()
    {
        items.clear();
        glyphs_shown = 0;
        cursor = false;
    }
};

// Finds or adds the block. The caller must clear its runes before filling it.
screen_block* display_block_of_kind(screen_line* line, block_kind kind);
screen_line* line_to_fill(screen_lines* lines, int index); // INDEX: at most one past the last line
void free_margin_glyphs(screen_line* line);
void free_display_line_storage(screen_line* line);
void free_screen_lines(screen_lines* lines); // LINES may be null
void mark_screen_lines(const screen_lines* lines, mark_function mark);
