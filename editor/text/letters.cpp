// Letters of several bytes (letters.hpp).

#include "text/letters.hpp"

#include "core/services.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <clocale>
#include <cwchar>
#include <cwctype>

// Knows letters of several bytes; null: the locale has none.
static locale_t letters;

// How many columns characters take, as far as anybody has asked: the code, and in the last two bits the
// columns plus 1. Texts have few different ones.
static constinit uint32_t known_columns[512]{};

void startup_letters()
{
    // The editor itself has no locale, and that of the environment need not be installed.
    letters = locale_is_utf_8() ? newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr) : nullptr;
    std::fill(std::begin(known_columns), std::end(known_columns), 0);
}

// ---- In any text

// -1: it is not shown, as are those that change the direction of what follows. Marks on the letter before
// take no column.
static int ask_columns(char32_t code)
{
    auto character = wint_t(code);
    locale_t own = uselocale(letters);
    int columns = wcwidth(wchar_t(code));
    if (columns == 0 && !std::iswalpha(character) &&
        !std::iswctype(character, std::wctype("combining")))
        columns = -1;
    uselocale(own);
    return columns;
}

static int columns_of(char32_t code)
{
    uint32_t& known = known_columns[code % std::size(known_columns)];
    if (known >> 2 != code)
        known = uint32_t(code) << 2 | uint32_t(ask_columns(code) + 1);
    return int(known & 3) - 1;
}

// 0 bytes: it is damaged, or not shown.
static letter_size first_character(std::string_view text)
{
    int ones = text.empty() ? 1 : std::countl_one((unsigned char)text[0]);
    if (ones == 1 || ones > 4 || size_t(ones) > text.size())
        return {0, 0};
    for (int i = 1; i < ones; ++i)
        if ((text[size_t(i)] & 0xc0) != 0x80)
            return {0, 0};
    char32_t code = take_character(&text);
    constexpr char32_t least[] = {0, 0, 0x80, 0x800, 0x10000}; // of so many bytes
    int columns = code < least[ones] ? -1 : columns_of(code);
    return columns < 0 ? letter_size{0, 0} : letter_size{std::max(ones, 1), columns};
}

static letter_size first_letter_with_marks(std::string_view text)
{
    letter_size letter = first_character(text);
    if (letter.columns == 0)
        return {1, 1};
    for (;;) {
        letter_size mark = first_character(text.substr(size_t(letter.bytes)));
        if (mark.bytes == 0 || mark.columns > 0)
            return letter;
        letter.bytes += mark.bytes;
    }
}

letter_size first_letter(std::string_view text)
{
    auto is_ascii = [text](size_t i) { return i >= text.size() || (unsigned char)text[i] < 128; };
    if (!letters || (is_ascii(0) && is_ascii(1)))
        return {1, 1};
    return first_letter_with_marks(text.substr(0, longest_letter));
}

std::string text_in_latin_1(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        std::string_view letter = text.substr(0, size_t(first_letter(text).bytes));
        text.remove_prefix(letter.size());
        // Marks on it are left out.
        char32_t code = letter.size() == 1 ? (unsigned char)letter[0] : take_character(&letter);
        result += code < latin_1_end ? char(code) : '?';
    }
    return result;
}

std::string text_from_latin_1(std::string_view text)
{
    std::string result;
    for (char c : text) {
        auto code = (unsigned char)c;
        if (letters && code >= 128)
            result.append({char(0xc0 | code >> 6), char(0x80 | (code & 0x3f))});
        else
            result += c;
    }
    return result;
}

// ---- In buffers

bool shows_letters(const buffer* b)
{
    return letters && b->ctl_arrow != nil && !is_integer(b->ctl_arrow);
}

bool may_begin_letter(const buffer* b, int position)
{
    constexpr int first_of_letter = 0xc2, first_of_mark = 0xcc;
    int c = text_byte(b, position);
    return c >= first_of_letter || (c >= ' ' && c < 127 && position + 1 < b->zv_char &&
                                    text_byte(b, position + 1) >= first_of_mark);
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
