// A line of a window as it is drawn: blocks of runes. Arrays keep their elements, inner arrays
// included, when they are emptied, and the next line uses them again.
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
    // 0: no text of the buffer; in a modeline the index, from 1, in its text; -1: in a margin.
    int32_t text_pos;
    int32_t end_text_pos;
    bool takes_cursor; // not the later runes of a character, nor what tells that the text goes on
    rune_kind kind;
    union {
        struct {
            int32_t code;
        } character;
        struct {                        // of several bytes
            char bytes[longest_letter]; // 0 behind the last one
        } letter;
        struct {
            Lisp_Object glyph, extent;
            int32_t offset; // pixels of its left side that are not drawn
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

// Each side has the margin proper, on the outside, and the room that the line's spaces leave.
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
    uint16_t clipped_height; // pixels below the text area
    int32_t bufpos, end_bufpos;
    int32_t char_count;
    int32_t cursor_rune = -1; // of its text, where the text cursor is; -1: not on this line
    line_edges edges;
    bool is_modeline;
    Dynarr<screen_block>* block_list;
    Dynarr<margin_glyph>* left_margin_glyphs;
    Dynarr<margin_glyph>* right_margin_glyphs;
};

// The rune with the text cursor, or null.
inline const screen_cell* cell_with_cursor(const screen_line& line)
{
    return line.cursor_rune < 0 ? nullptr : &(*(*line.block_list)[0].runes)[line.cursor_rune];
}

using screen_lines = Dynarr<screen_line>;
extern screen_lines motion_lines; // MOTION_LINES of every window

// What a position still owes to the next line, because it did not fit.
struct pending_item {
    enum {
        character,
        string_byte, // of a display table
        prompt_byte, // belongs to no position
        tab,         // all of it
        rest_of_tab,
        glyph,
    } kind;
    int32_t value; // the character or byte, or the width
    Lisp_Object glyph_object;
};
using pending_items = Dynarr<pending_item>;
struct line_rest {
    pending_items items;
    int32_t glyphs_shown; // how many glyphs of extents at the position need not be shown again
    bool cursor;          // the first rune has it, for text before it that is hidden

    bool empty() const { return items.cur == 0 && glyphs_shown == 0 && !cursor; }
    void clear()
    {
        items.clear();
        glyphs_shown = 0;
        cursor = false;
    }
};

screen_block* display_block_of_kind(screen_line* line, block_kind kind); // does not empty its runes
screen_line* line_to_fill(screen_lines* lines, int index); // at most one behind the last
void free_margin_glyphs(screen_line* line);
void free_display_line_storage(screen_line* line);
void free_screen_lines(screen_lines* lines); // null: none
void mark_screen_lines(const screen_lines* lines, mark_function mark);
