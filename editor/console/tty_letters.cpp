// Letters of several bytes, in the names that modelines and prompts show on terminals. How many columns
// they take, the C library knows.

#include "console/tty_console.hpp"
#include "core/services.hpp"
#include "display/frame.hpp"

#include <cwchar>
#include <cwctype>

void tty_init_letters(const console* c)
{
    // The editor itself has no locale, and that of the environment need not be installed.
    if (locale_is_utf_8())
        tty_data(c)->letters = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
}

void tty_free_letters(tty_console_data* tty)
{
    if (tty->letters)
        freelocale(tty->letters);
}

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

letter_size tty_first_letter(const frame* f, std::string_view text)
{
    auto is_ascii = [text](size_t i) { return i >= text.size() || (unsigned char)text[i] < 128; };
    locale_t letters = tty_data(console_of(f))->letters;
    if (!letters || (is_ascii(0) && is_ascii(1)))
        return {1, 1};
    locale_t own = uselocale(letters);
    letter_size letter = first_letter_with_marks(text);
    uselocale(own);
    return letter;
}
