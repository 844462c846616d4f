// Syntax tables: the role of each character in text.
//
// A table is a Lisp vector of 256 integers, one for each byte (syntax_entry).
#pragma once

#include "core/object.hpp"
#include "text/letters.hpp"

struct buffer;

enum class syntax_class : uint8_t {
    whitespace,
    punctuation,
    word,
    symbol,
    open,
    close,
    prefix, // part of an expression's prefix, like a quote
    string,
    math, // a delimiter that is paired with itself
    escape,
    character_quote,
    comment_start,
    comment_end,
    inherit,
    extended_word, // part of words, although \w does not match it
};

constexpr int syntax_class_count = 15;

// Indexed by syntax_class.
constexpr char syntax_designators[] = " .w_()'\"$\\/<>@e";
int syntax_class_of_designator(unsigned char designator); // -1: none

// The bits of an element: 0 to 6 the class, 7 the prefix flag, 8 to 15 the matching character, 16 to 23 the
// comment flags, 24: ends unfinished strings, 25: a quote that separates digits.
struct syntax_entry {
    uint32_t bits;

    syntax_class kind() const { return syntax_class(bits & 0x7f); }
    bool is_prefix() const { return bits & 0x80; }
    unsigned char match() const { return bits >> 8 & 0xff; }
    uint8_t comment_flags() const { return bits >> 16 & 0xff; }
    bool ends_string() const { return bits & 1 << 24; }
    bool separates_digits() const { return bits & 1 << 25; }
    bool is_word() const
    {
        return kind() == syntax_class::word || kind() == syntax_class::extended_word;
    }
    bool is_quote() const
    {
        return kind() == syntax_class::escape || kind() == syntax_class::character_quote;
    }
};

extern Lisp_Object standard_syntax_table;

// The entry in TABLE, without inheritance. Tables are user data: an invalid entry counts as whitespace.
inline syntax_entry own_syntax_entry(Lisp_Object table, unsigned char character)
{
    Lisp_Object element = as_vector(table).contents[character];
    syntax_entry entry{element.word};
    return is_integer(element) && entry.kind() <= syntax_class::extended_word ? entry
                                                                              : syntax_entry{0};
}
inline syntax_entry syntax_of(Lisp_Object table, unsigned char character)
{
    syntax_entry entry = own_syntax_entry(table, character);
    return entry.kind() == syntax_class::inherit
               ? own_syntax_entry(standard_syntax_table, character)
               : entry;
}

// A character outside ASCII has the syntax of its first byte. But signs such as quotation marks and dashes are
// punctuation if that byte has the syntax of a word.
inline syntax_entry syntax_of(Lisp_Object table, char32_t code)
{
    syntax_entry entry = syntax_of(table, first_byte(code));
    return entry.is_word() && is_sign(code) ? syntax_entry{uint32_t(syntax_class::punctuation)}
                                            : entry;
}

// An apostrophe after a letter continues the word, as in l’été.
constexpr char32_t apostrophe = 0x2019;
inline bool continues_word(Lisp_Object table, char32_t code, bool in_word)
{
    return syntax_of(table, code).is_word() || (in_word && code == apostrophe);
}

// Whether a number precedes the quote at POSITION, as in 10'000'000.
bool is_inside_number(buffer* b, int position);

// The position COUNT words after FROM, or before it if COUNT is negative. 0 if there are fewer words.
int scan_word_position(buffer* b, int from, int count);
