// Letters outside of ASCII. For the text these are bytes, but in UTF-8 locales two or more of them are one
// letter. Only letters.cpp knows which; how many columns they take, the C library does.
#pragma once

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

// ---- Characters: letters without the marks on them

struct character {
    int bytes;
    char32_t code;
};
// Bytes outside of ASCII that are no letter have codes of their own, from here on.
constexpr char32_t damaged = 0x110000;
constexpr char32_t code_of_byte(unsigned char byte)
{
    return byte < 0x80 ? byte : damaged + byte;
}

constexpr unsigned char first_byte(char32_t code)
{
    if (code < 0x80 || code >= damaged)
        return (unsigned char)code;
    return (unsigned char)(code < 0x800     ? 0xc0 | code >> 6
                           : code < 0x10000 ? 0xe0 | code >> 12
                                            : 0xf0 | code >> 18);
}

// No letter begins with the other bytes from 128 on.
constexpr int first_of_letters = 0xc2, last_of_letters = 0xf4;

// The one that begins at PLACE of a text that ends at END and has the bytes BYTE_AT(PLACE).
template <class Bytes> character character_at(int place, int end, Bytes byte_at)
{
    auto first = (unsigned char)byte_at(place);
    const character byte{1, code_of_byte(first)};
    if (first < first_of_letters || first > last_of_letters)
        return byte;
    int size = first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
    if (size > end - place)
        return byte;
    char32_t code = first & 0x7f >> size;
    for (int i = 1; i < size; ++i) {
        int next = byte_at(place + i);
        if ((next & 0xc0) != 0x80)
            return byte;
        code = code << 6 | (next & 0x3f);
    }
    constexpr char32_t least[] = {0, 0, 0x80, 0x800, 0x10000}; // of so many bytes
    bool is_letter = code >= least[size] && code < damaged && (code < 0xd800 || code >= 0xe000);
    return is_letter ? character{size, code} : byte;
}
// Where the one begins that has the byte at PLACE. The text begins at 0.
template <class Bytes> int beginning_of_character(int place, int end, Bytes byte_at)
{
    int first = place;
    while (first > 0 && place - first < 3 && (byte_at(first) & 0xc0) == 0x80)
        --first;
    return first + character_at(first, end, byte_at).bytes > place ? first : place;
}

// The one that TEXT, which is not empty, begins with; a byte, unless WHOLE_LETTERS count.
inline character first_character(std::string_view text, bool whole_letters = true)
{
    return character_at(0, whole_letters ? int(text.size()) : 1,
                        [text](int i) { return text[size_t(i)]; });
}
// The same, which is taken away from TEXT.
inline char32_t take_character(std::string_view* text, bool whole_letters = true)
{
    auto [bytes, code] = first_character(*text, whole_letters);
    text->remove_prefix(size_t(bytes));
    return code;
}

// Write its bytes and return how many these are.
int put_letter(char32_t code, char* bytes); // outside of ASCII
inline int put_character(char32_t code, char* bytes)
{
    if (0x80 <= code && code < damaged)
        return put_letter(code, bytes);
    *bytes = char(code);
    return 1;
}

// A letter outside of ASCII in upper or lower case, if that has as many bytes; else CODE.
char32_t with_case(char32_t code, bool upper);
// Quotation marks, dashes and all else outside of ASCII that stands between words.
bool is_sign(char32_t code);

// Whether the locale has letters of several bytes.
bool has_letters();
// For Lisp, text is bytes, unless it asks for more: `whole-letters'.
bool whole_letters_wanted();

// ---- In other forms

constexpr char32_t latin_1_end = 0x100;

// TEXT for a font of Latin-1; a question mark stands for each letter that it lacks.
std::string text_in_latin_1(std::string_view text);
std::string text_from_latin_1(std::string_view text);
// TEXT for other programs. Bytes that are no letter of UTF-8 are taken for Latin-1.
std::string text_in_utf_8(std::string_view text);
