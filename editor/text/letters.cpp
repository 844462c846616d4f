#include "text/letters.hpp"

#include "core/allocate.hpp"
#include "core/define.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "text/buffer.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <bit>
#include <clocale>
#include <cwchar>
#include <cwctype>

// C.UTF-8, for the C library's functions; null if the user's locale is not UTF-8.
static locale_t utf_8_locale;

struct character_properties {
    char32_t code = 0;
    int columns = -1;     // 0: a combining mark; -1: not shown
    bool is_sign = false; // separates words
};
static constinit character_properties known_characters[512]{}; // a cache

static bool whole_letters;

void startup_letters()
{
    // Not the user's own locale, which may not be installed.
    utf_8_locale = locale_is_utf_8() ? newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr) : nullptr;
    std::fill(std::begin(known_characters), std::end(known_characters), character_properties{});
}

bool has_letters()
{
    return utf_8_locale != nullptr;
}

bool whole_letters_wanted()
{
    return whole_letters && utf_8_locale;
}

// ---- Characters

int put_letter(char32_t code, char* bytes)
{
    int size = code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
    for (int i = size - 1; i > 0; --i, code >>= 6)
        bytes[i] = char(0x80 | (code & 0x3f));
    bytes[0] = char(0xff00 >> size | int(code));
    return size;
}

char32_t with_case(char32_t code, bool upper)
{
    if (!utf_8_locale || code < 0x80 || code >= damaged)
        return code;
    auto changed = char32_t(upper ? towupper_l(wint_t(code), utf_8_locale)
                                  : towlower_l(wint_t(code), utf_8_locale));
    char bytes[4];
    return put_character(changed, bytes) == put_character(code, bytes) ? changed : code;
}

static character_properties look_up_properties(char32_t code)
{
    auto character = wint_t(code);
    locale_t own = uselocale(utf_8_locale);
    int columns = wcwidth(wchar_t(code));
    constexpr char32_t soft_hyphen = 0xad; // stands inside a word
    bool is_sign = columns != 0 && !std::iswalnum(character) && code != soft_hyphen;
    if (columns == 0 && !std::iswalpha(character) &&
        !std::iswctype(character, std::wctype("combining")))
        columns = -1;
    uselocale(own);
    return {code, columns, is_sign};
}

static inline const character_properties& properties_of(char32_t code)
{
    character_properties& known = known_characters[code % std::size(known_characters)];
    if (known.code != code)
        known = look_up_properties(code);
    return known;
}

static inline int columns_of(char32_t code)
{
    return code >= damaged ? -1 : properties_of(code).columns;
}

bool is_sign(char32_t code)
{
    return code >= 0x80 && code < damaged && properties_of(code).is_sign;
}

// ---- In any text

constexpr char32_t emoji_mark = 0xfe0f; // shows the sign before it as an emoji, which is wide

static letter_size first_letter_with_marks(std::string_view text)
{
    auto [bytes, code] = first_character(text);
    letter_size letter{bytes, columns_of(code)};
    if (letter.columns <= 0)
        return {1, 1};
    while (size_t(letter.bytes) < text.size()) {
        character mark = first_character(text.substr(size_t(letter.bytes)));
        if (columns_of(mark.code) != 0)
            break;
        letter.bytes += mark.bytes;
        if (mark.code == emoji_mark)
            letter.columns = 2;
    }
    return letter;
}

letter_size first_letter(std::string_view text)
{
    auto is_ascii = [text](size_t i) { return i >= text.size() || (unsigned char)text[i] < 128; };
    if (!utf_8_locale || (is_ascii(0) && is_ascii(1)))
        return {1, 1};
    return first_letter_with_marks(text.substr(0, longest_letter));
}

int columns_of_text(std::string_view text)
{
    int columns = 0;
    for (letter_size letter; !text.empty(); text.remove_prefix(size_t(letter.bytes))) {
        letter = first_letter(text);
        columns += letter.columns;
    }
    return columns;
}

size_t size_of_first_letter(std::string_view text)
{
    int shown = first_letter(text).bytes;
    return size_t(shown > 1 || !utf_8_locale ? shown : first_character(text).bytes);
}

// The start of the letter in TEXT that contains PLACE. TEXT may start inside a letter.
static size_t beginning_in(std::string_view text, size_t place, bool separate_marks)
{
    if (!utf_8_locale || place >= text.size() || (unsigned char)text[place] < 128)
        return place;
    if (separate_marks)
        return size_t(beginning_of_character(int(place), int(text.size()),
                                             [text](int i) { return text[size_t(i)]; }));
    // The letter starts at most longest_letter - 1 bytes before PLACE. Scan from there, letter by letter. If the
    // scan begins inside an earlier letter, it still finds the start of the next one.
    size_t start = place - std::min(place, size_t(longest_letter - 1));
    for (;;) {
        size_t next = start + size_of_first_letter(text.substr(start));
        if (next > place)
            return start;
        start = next;
    }
}

// The end of the letter in TEXT that contains PLACE.
static size_t end_in(std::string_view text, size_t place)
{
    if (!utf_8_locale || place >= text.size())
        return std::min(place + 1, text.size());
    size_t start = beginning_in(text, place, false);
    return start + size_of_first_letter(text.substr(start));
}

// ---- Typed letters

bool continues_letter(int byte)
{
    return utf_8_locale && (byte & ~0x3f) == 0x80;
}

int size_of_begun_letter(std::string_view text)
{
    int limit = int(std::min(text.size(), size_t(3)));
    for (int size = 1; utf_8_locale && size <= limit; ++size) {
        int byte = (unsigned char)text[text.size() - size_t(size)];
        if (continues_letter(byte))
            continue;
        bool begins = byte >= first_of_letters && byte <= last_of_letters;
        return begins && std::countl_one((unsigned char)byte) > size ? size : 0;
    }
    return 0;
}

// ---- Conversions

static std::string from_utf_8_to_latin_1(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        auto [bytes, code] = first_character(text);
        result += code >= damaged ? text[0] : code < latin_1_end ? char(code) : '?';
        // In UTF-8 locales, combining marks are omitted.
        text.remove_prefix(utf_8_locale ? size_of_first_letter(text) : size_t(bytes));
    }
    return result;
}

static void append_in_utf_8(std::string* text, unsigned char code)
{
    if (code < 128)
        *text += char(code);
    else
        text->append({char(0xc0 | code >> 6), char(0x80 | (code & 0x3f))});
}

std::string text_in_latin_1(std::string_view text)
{
    return utf_8_locale ? from_utf_8_to_latin_1(text) : std::string(text);
}

std::string text_from_latin_1(std::string_view text)
{
    if (!utf_8_locale)
        return std::string(text);
    std::string result;
    for (char c : text)
        append_in_utf_8(&result, (unsigned char)c);
    return result;
}

// In locales without UTF-8, a text counts as UTF-8 if all of it is valid.
static bool is_in_utf_8(std::string_view text)
{
    if (utf_8_locale)
        return true;
    while (!text.empty())
        if (take_character(&text) >= damaged)
            return false;
    return true;
}

std::string text_in_utf_8(std::string_view text)
{
    std::string result;
    for (bool has = is_in_utf_8(text); !text.empty();) {
        size_t size = has ? size_t(first_character(text).bytes) : 1;
        if (size == 1)
            append_in_utf_8(&result, (unsigned char)text[0]);
        else
            result += text.substr(0, size);
        text.remove_prefix(size);
    }
    return result;
}

static bool fits_latin_1(std::string_view text)
{
    while (!text.empty()) {
        char32_t code = take_character(&text);
        if (code >= latin_1_end && code < damaged)
            return false;
    }
    return true;
}

// ---- In buffers

bool shows_letters(const buffer* b)
{
    return utf_8_locale && b->ctl_arrow != nil && !is_integer(b->ctl_arrow);
}

character character_in(const buffer* b, int position)
{
    return character_at(position, b->zv_char, [b](int place) { return text_byte(b, place); });
}

bool may_begin_letter(const buffer* b, int position)
{
    constexpr int first_of_marks = 0xcc;
    int c = text_byte(b, position);
    return c >= first_of_letters || (c >= ' ' && c < 127 && position + 1 < b->zv_char &&
                                     text_byte(b, position + 1) >= first_of_marks);
}

std::string_view letter_bytes(const buffer* b, int position, char (&bytes)[longest_letter])
{
    int count = std::min(longest_letter, b->zv_char - position);
    copy_text(b, position, position + count, bytes);
    return {bytes, size_t(count)};
}

letter_size letter_at(const buffer* b, int position)
{
    if (!may_begin_letter(b, position))
        return {1, 1};
    char bytes[longest_letter];
    return first_letter(letter_bytes(b, position, bytes));
}

namespace {
// All bytes that may belong to the letter at a position.
struct text_around {
    char bytes[2 * longest_letter];
    int start, end;

    text_around(const buffer* b, int position)
        : start(std::max(position - longest_letter + 1, b->begv_char)),
          end(std::min(position + longest_letter, b->zv_char))
    {
        copy_text(b, start, end, bytes);
    }
    std::string_view text() const { return {bytes, size_t(end - start)}; }
};
} // namespace

int letter_beginning(const buffer* b, int position, bool separate_marks)
{
    if (position >= b->zv_char || text_byte(b, position) < 128)
        return position;
    text_around around(b, position);
    return around.start +
           int(beginning_in(around.text(), size_t(position - around.start), separate_marks));
}

int letter_end(const buffer* b, int position)
{
    text_around around(b, position);
    return around.start + int(end_in(around.text(), size_t(position - around.start)));
}

// ---- For Lisp

static std::string_view text_of(Lisp_Object string)
{
    check_string(string);
    return {as_string(string).data, size_t(as_string(string).size)};
}

static Lisp_Object convert(Lisp_Object string, std::string (*function)(std::string_view))
{
    std::string_view text = text_of(string);
    // ASCII is the same in all encodings.
    if (std::all_of(text.begin(), text.end(), [](unsigned char c) { return c < 128; }))
        return string;
    std::string result = function(text);
    return string_from_bytes(result.data(), int(result.size()));
}

static Lisp_Object text_argument(Lisp_Object text)
{
    return is_string(text) ? text : to_lisp(buffer_from_arg(text, true));
}

// (letter-beginning POSITION &optional TEXT SEPARATE-MARKS)
// Return the start of the letter that contains POSITION in TEXT.
// TEXT is a string or a buffer; nil means the current buffer. Combining marks
// belong to the letter, unless SEPARATE-MARKS is non-nil.
static Lisp_Object letter_beginning(Lisp_Object position, Lisp_Object text,
                                    Lisp_Object separate_marks)
{
    text = text_argument(text);
    int place = text_pos_from_arg(text, position, 0);
    return box_int(is_string(text)
                       ? int(beginning_in(text_of(text), size_t(place), separate_marks != nil))
                       : letter_beginning(as<buffer>(text), place, separate_marks != nil));
}

// (letter-end POSITION &optional TEXT)
// Return the end of the letter that contains POSITION in TEXT.
// TEXT is a string or a buffer; nil means the current buffer. Combining marks
// belong to the letter.
static Lisp_Object letter_end(Lisp_Object position, Lisp_Object text)
{
    text = text_argument(text);
    int place = text_pos_from_arg(text, position, 0);
    return box_int(is_string(text) ? int(end_in(text_of(text), size_t(place)))
                                   : letter_end(as<buffer>(text), place));
}

// (unfinished-letter-p STRING)
// Return t if STRING is the beginning of a letter whose last bytes are missing.
static Lisp_Object unfinished_letter_p(Lisp_Object string)
{
    std::string_view text = text_of(string);
    return !text.empty() && size_t(size_of_begun_letter(text)) == text.size() ? t : nil;
}

// (text-columns STRING)
// Return the number of columns that STRING takes on a terminal.
static Lisp_Object text_columns(Lisp_Object string)
{
    return box_int(columns_of_text(text_of(string)));
}

// (text-in-latin-1 STRING)
// Convert STRING from UTF-8 to Latin-1.
// A question mark replaces each letter that Latin-1 lacks. If the locale uses UTF-8,
// bytes that are not valid UTF-8 stay as they are. In other locales, a STRING with
// such bytes is taken for Latin-1, and returned unchanged.
static Lisp_Object text_in_latin_1(Lisp_Object string)
{
    return is_in_utf_8(text_of(string)) ? convert(string, from_utf_8_to_latin_1) : string;
}

// (text-from-latin-1 STRING)
// Convert STRING from Latin-1 to the encoding of buffers in this locale.
static Lisp_Object text_from_latin_1(Lisp_Object string)
{
    return convert(string, text_from_latin_1);
}

// (text-in-utf-8 STRING)
// Convert STRING from the encoding of buffers in this locale to UTF-8.
// Bytes that are not valid UTF-8 are treated as Latin-1.
static Lisp_Object text_in_utf_8(Lisp_Object string)
{
    return convert(string, text_in_utf_8);
}

// (text-from-utf-8 STRING)
// Convert STRING from UTF-8 to the encoding of buffers in this locale.
// Return it unchanged if letters would be lost.
static Lisp_Object text_from_utf_8(Lisp_Object string)
{
    check_string(string);
    return utf_8_locale || !fits_latin_1(text_of(string)) ? string
                                                          : convert(string, from_utf_8_to_latin_1);
}

constinit primitive letter_primitives[] = {
    {"letter-beginning", letter_beginning, required(1)},
    {"letter-end", letter_end, required(1)},
    {"unfinished-letter-p", unfinished_letter_p},
    {"text-columns", text_columns},
    {"text-in-latin-1", text_in_latin_1},
    {"text-from-latin-1", text_from_latin_1},
    {"text-in-utf-8", text_in_utf_8},
    {"text-from-utf-8", text_from_utf_8},
};

constinit forwarded_variable letter_variables[] = {
    // Non-nil means that searches, regexps and case changes treat each letter outside ASCII as one character.
    // Nil means that each byte of such a letter is a character. Bind this to t
    // for text that the user typed.
    {"whole-letters", whole_letters},
};

void define_letter_primitives()
{
    define_primitives(letter_primitives);
}

void define_letter_variables()
{
    whole_letters = false;
    define_forwarded_variables(letter_variables);
}
