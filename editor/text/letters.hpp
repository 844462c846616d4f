// Letters outside of ASCII. For the text these are bytes, but in UTF-8 locales two or more of them show
// as one letter. How many columns it takes, the C library knows.
#pragma once

#include <algorithm>
#include <bit>
#include <string>
#include <string_view>

struct buffer;

constexpr int longest_letter = 12; // bytes, with the marks on it

struct letter_size {
    int bytes, columns;
};

// The letter that TEXT, which is not empty, begins with, and the marks on it. {1, 1}: ASCII, another
// locale, or a damaged letter, whose bytes are shown one by one.
letter_size first_letter(std::string_view text);
letter_size letter_at(const buffer* b, int position);

// The bytes from POSITION on that a letter there could have, copied to BYTES.
std::string_view letter_bytes(const buffer* b, int position, char (&bytes)[longest_letter]);
// Whether there may be one of several bytes.
bool may_begin_letter(const buffer* b, int position);

// Whether the text of B shows them as themselves (`ctl-arrow').
bool shows_letters(const buffer* b);

// Takes the first character away from TEXT, which is not damaged.
inline char32_t take_character(std::string_view* text)
{
    auto first = (unsigned char)text->front();
    int ones = std::countl_one(first);
    char32_t code = first & 0xff >> ones;
    for (int i = 1; i < ones; ++i)
        code = code << 6 | ((*text)[size_t(i)] & 0x3f);
    text->remove_prefix(size_t(std::max(ones, 1)));
    return code;
}

constexpr char32_t latin_1_end = 0x100;

// TEXT for a font of Latin-1; a question mark stands for each letter that it lacks.
std::string text_in_latin_1(std::string_view text);
std::string text_from_latin_1(std::string_view text);
