// Letters outside of ASCII. For the text these are bytes, but in UTF-8 locales two or more of them show
// as one letter. How many columns it takes, the C library knows.
#pragma once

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

// The code in Latin-1 of a letter of two bytes; what else it may be, nobody asks.
inline int latin_1_code(std::string_view letter)
{
    return (letter[0] & 3) << 6 | (letter[1] & 0x3f);
}

// TEXT for a font of Latin-1; a question mark stands for each letter that it lacks.
std::string text_in_latin_1(std::string_view text);
std::string text_from_latin_1(std::string_view text);
