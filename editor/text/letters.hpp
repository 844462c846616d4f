// Letters outside ASCII. In UTF-8 locales, each is two or more bytes of the text. The C library determines
// how many columns a letter takes, unless a mark makes it an emoji.
#pragma once

#include <string>
#include <string_view>

struct buffer;

constexpr int longest_letter = 12; // in bytes, with combining marks

struct letter_size {
    int bytes, columns;
};

// ---- Display

// The size of the first letter of TEXT (not empty), with its combining marks. The bytes of an invalid or
// unprintable letter are shown separately, so its size is {1, 1}.
letter_size first_letter(std::string_view text);
letter_size letter_at(const buffer* b, int position);
int columns_of_text(std::string_view text);

// Copies up to longest_letter bytes, starting at POSITION, to BYTES, and returns them.
std::string_view letter_bytes(const buffer* b, int position, char (&bytes)[longest_letter]);
// Whether a letter of several bytes may start at POSITION.
bool may_begin_letter(const buffer* b, int position);

// Whether B shows letters as themselves (`ctl-arrow').
bool shows_letters(const buffer* b);

// ---- Editing
// Unprintable letters count as letters here. In an invalid one, each byte counts as a letter.

// The number of bytes of the first letter of TEXT, which is not empty.
size_t size_of_first_letter(std::string_view text);

// The start and the end of the letter that contains POSITION. At the end of the text, both return POSITION.
// Combining marks belong to the letter, unless SEPARATE_MARKS.
int letter_beginning(const buffer* b, int position, bool separate_marks = false);
int letter_end(const buffer* b, int position);

// Whether BYTE is the second or a later byte of a letter.
bool continues_letter(int byte);
// The number of bytes at the end of TEXT that start an incomplete letter.
int size_of_begun_letter(std::string_view text);

// ---- Characters: letters without combining marks

struct character {
    int bytes;
    char32_t code;
};
// The code of a BYTE outside ASCII that is not part of a letter is BYTE + `damaged'.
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

// A letter outside ASCII starts with a byte in this range.
constexpr int first_of_letters = 0xc2, last_of_letters = 0xf4;

// The character at PLACE in a text that ends at END. BYTE_AT(N) returns the byte at N.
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
    constexpr char32_t least[] = {0, 0, 0x80, 0x800,
                                  0x10000}; // least[N]: the first code that needs N bytes
    bool is_letter = code >= least[size] && code < damaged && (code < 0xd800 || code >= 0xe000);
    return is_letter ? character{size, code} : byte;
}
character character_in(const buffer* b, int position);
// The start of the character that contains PLACE. The text starts at 0.
template <class Bytes> int beginning_of_character(int place, int end, Bytes byte_at)
{
    int first = place;
    while (first > 0 && place - first < 3 && (byte_at(first) & 0xc0) == 0x80)
        --first;
    return first + character_at(first, end, byte_at).bytes > place ? first : place;
}

// Returns the first character of TEXT, or only its first byte if WHOLE_LETTERS is false. TEXT must not be empty.
inline character first_character(std::string_view text, bool whole_letters = true)
{
    return character_at(0, whole_letters ? int(text.size()) : 1,
                        [text](int i) { return text[size_t(i)]; });
}
inline char32_t take_character(std::string_view* text, bool whole_letters = true)
{
    auto [bytes, code] = first_character(*text, whole_letters);
    text->remove_prefix(size_t(bytes));
    return code;
}

// Write the bytes of a character, and return their number.
int put_letter(char32_t code, char* bytes); // for codes outside ASCII
inline int put_character(char32_t code, char* bytes)
{
    if (0x80 <= code && code < damaged)
        return put_letter(code, bytes);
    *bytes = char(code);
    return 1;
}

// Converts a letter outside ASCII to upper or lower case, if the result has as many bytes; else returns CODE.
char32_t with_case(char32_t code, bool upper);
// Quotation marks, dashes and other characters outside ASCII that separate words.
bool is_sign(char32_t code);

// Whether the locale has letters of several bytes.
bool has_letters();
// Whether searches and case changes treat a letter of several bytes as one character; see `whole-letters'.
bool whole_letters_wanted();

// ---- Conversions

constexpr char32_t latin_1_end = 0x100;

// TEXT for a Latin-1 font; a question mark replaces each letter that Latin-1 lacks.
std::string text_in_latin_1(std::string_view text);
std::string text_from_latin_1(std::string_view text);
// TEXT for other programs. Bytes that are not valid UTF-8 are treated as Latin-1.
std::string text_in_utf_8(std::string_view text);
