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

void startup_letters()
{
    // The editor itself has no locale, and that of the environment need not be installed.
    letters = locale_is_utf_8() ? newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr) : nullptr;
}

// ---- In any text

// 0 bytes: it is damaged, or no letter. Marks on the letter before take no column; nor do characters
// that change the direction of what follows and the like, which are not shown.
static letter_size first_character(std::string_view text)
{
    std::mbstate_t state{};
    wchar_t character;
    size_t bytes = std::mbrtowc(&character, text.data(), text.size(), &state);
    if (bytes == 0 || bytes > text.size())
        return {0, 0};
    int columns = wcwidth(character);
    bool is_shown = columns > 0 ||
                    (columns == 0 && (std::iswalpha(wint_t(character)) ||
                                      std::iswctype(wint_t(character), std::wctype("combining"))));
    return is_shown ? letter_size{int(bytes), columns} : letter_size{0, 0};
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
    locale_t own = uselocale(letters);
    letter_size letter = first_letter_with_marks(text.substr(0, longest_letter));
    uselocale(own);
    return letter;
}

std::string text_in_latin_1(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        int bytes = first_letter(text).bytes;
        bool is_latin_1 = text[0] == '\xc2' || text[0] == '\xc3';
        if (bytes == 1 || (unsigned char)text[0] < 128) // a mark on it is left out
            result += text[0];
        else
            result += is_latin_1 ? char(latin_1_code(text)) : '?';
        text.remove_prefix(size_t(bytes));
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
