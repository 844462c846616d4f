// Reading the text of a buffer with its syntax table, for all functions that skip comments and balanced
// expressions.
#pragma once

#include "core/collector.hpp"
#include "core/quit.hpp"
#include "text/syntax.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <vector>

// There are two styles of comments. These masks select the comment flags for each.
constexpr int comment_style_a = 0xaa, comment_style_b = 0x55;

// These flags in the syntax table tell whether a character can be the first or second one of a two-character
// comment starter or ender. Each flag has one bit for each style.
enum comment_flag {
    starts_1 = 0xc0,
    starts_2 = 0x30,
    ends_1 = 0x0c,
    ends_2 = 0x03,
};

struct comment_delimiter {
    int length; // 0: none
    int mask;
};

inline syntax_entry syntax_at(buffer* b, int position)
{
    syntax_entry entry = syntax_of(b->syntax_table, (unsigned char)text_byte(b, position));
    return entry.separates_digits() && is_inside_number(b, position)
               ? syntax_entry{uint32_t(syntax_class::word)}
               : entry;
}

// After a quit check, pass every position through clipped(): Lisp code may have shortened the text.
class syntax_scanner {
    buffer* const b;
    Lisp_Object object = to_lisp(b);
    gc_protect<1> guard{object};

    // The positions between BEGIN and END where comments start, from the last scan. A backward scan usually needs
    // one of them next.
    struct {
        int modify_count = -1, begin = 0, end = 0;
        std::vector<int> starts;
    } comments;
    int comment_start_from_definition(int ender);

    // The last run of escape characters that is_quoted() found. The next call does not count them again.
    mutable struct {
        int modify_count = -1, begin = 0, end = 0;
    } escapes;

public:
    explicit syntax_scanner(buffer* b) : b(b) {}

    int begin() const { return b->begv_char; }
    int end() const { return b->zv_char; }
    int clipped(int position) const { return std::clamp(position, begin(), end()); }

    unsigned char byte(int position) const { return (unsigned char)text_byte(b, position); }
    syntax_entry entry(int position) const { return syntax_at(b, position); }

    // Whether an odd number of escape characters precedes POSITION.
    bool is_quoted(int position) const;

    // A comment starter at POSITION that ends before LIMIT.
    comment_delimiter starter_at(int position, int limit) const;
    // A comment ender whose last character is at POSITION and which starts at LIMIT or later.
    comment_delimiter ender_at(int position, int limit) const;

    // The end of the comment that contains FROM; -1 if it reaches LIMIT. An ender of one character is not
    // part of the comment.
    int comment_end(int from, int limit, int mask) const;
    // The start of the comment whose ender is at ENDER; ENDER if there is none.
    int comment_start(int ender, int limit, int mask);
};

// ---- The state of the text at a position (parse_state.cpp)

struct parse_state {
    int depth = 0;
    int string_end = -1; // the character that ends the string
    bool in_comment = false, comment_style_b = false;
    bool quoted = false;     // after an escape character
    int last_complete = -1;  // the start of the last complete expression at this depth
    int innermost_list = -1; // the start of the list around the position
    int position = 0;
    int minimum_depth = 0;
    int comment_start = 0;

    bool operator==(const parse_state&) const = default;
};

constexpr int no_target_depth = -100000;

parse_state parse_state_forward(buffer* b, int from, int end, int target_depth, bool stop_before,
                                parse_state state, bool comment_stop);
void adjust_kept_parse_after_change(const buffer* b, int start);
// Returns a place at or before POSITION that is outside of all lists. Assumes that a parenthesis at the start of a
// line opens or closes an outermost list.
int toplevel_form_start(buffer* b, int position);
