// Letters outside of ASCII. For the text these are bytes, but in UTF-8 locales two or more of them are one
// letter. Only letters.cpp knows which; how many columns they take, the C library does.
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

// ---- For showing them

// The letter that TEXT, which is not empty, begins with, and the marks on it. {1, 1}: ASCII, another
// locale, or a letter whose bytes are shown one by one, as it is damaged or cannot be seen.
letter_size first_letter(std::string_view text);
letter_size letter_at(const buffer* b, int position);
int columns_of_text(std::string_view text);

// The bytes from POSITION on that a letter there could have, copied to BYTES.
std::string_view letter_bytes(const buffer* b, int position, char (&bytes)[longest_letter]);
// Whether there may be one of several bytes.
bool may_begin_letter(const buffer* b, int position);

// Whether the text of B shows them as themselves (`ctl-arrow').
bool shows_letters(const buffer* b);

// ---- For changing them
// Those that cannot be seen are letters, too. In a damaged one, each byte is.

// How many bytes the letter has that TEXT, which is not empty, begins with.
size_t size_of_first_letter(std::string_view text);

// Where the letter begins that has the byte at POSITION, and where it ends; at the end of the text both are
// there. Marks are part of the letter, unless they COUNT.
int letter_beginning(const buffer* b, int position, bool marks_count = false);
int letter_end(const buffer* b, int position);

// Letters are typed byte by byte.
bool continues_letter(int byte);
// How many bytes at the end of TEXT begin a letter that others have to follow.
int size_of_begun_letter(std::string_view text);

// ---- In other forms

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
// TEXT for other programs. Bytes that are no letter of UTF-8 are taken for Latin-1.
std::string text_in_utf_8(std::string_view text);
