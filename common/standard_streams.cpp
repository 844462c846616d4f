#include "standard_streams.hpp"

#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <langinfo.h>
#include <locale.h>
#include <string>
#include <string_view>
#include <unistd.h>

static bool is_utf8()
{
    locale_t locale = newlocale(LC_CTYPE_MASK, "", nullptr);
    bool result = locale && strcmp(nl_langinfo_l(CODESET, locale), "UTF-8") == 0;
    if (locale)
        freelocale(locale);
    return result;
}

// Shows control characters as ^X. Terminals treat the character 9B like ESC [, so it is shown as
// ^[[. The others from 80 to 9F are shown in the same way.
static std::string visible(std::string_view text)
{
    static const bool utf8 = is_utf8();
    constexpr char page_end = '\f'; // harmless, and used in listings
    std::string shown;
    int rest = 0; // how many bytes of the current letter are left
    for (size_t i = 0; i < text.size(); ++i) {
        auto c = static_cast<unsigned char>(text[i]);
        if (rest > 0 && c >= 0x80 && c < 0xc0) {
            --rest;
            shown += text[i];
            continue;
        }
        rest = 0;
        if (utf8 && c == 0xc2 && i + 1 < text.size() && (text[i + 1] & 0xe0) == 0x80)
            continue; // UTF-8 puts a byte C2 before the characters 80 to 9F: skip it
        if (c >= 0x80 && c < 0xa0) {
            shown += "^[";
            shown += char(c - 0x40);
        } else if (c == 0x7f || (c < ' ' && c != '\n' && c != '\t' && c != page_end)) {
            shown += '^';
            shown += char(c ^ 0x40);
        } else {
            rest = !utf8 ? 0 : c >= 0xf0 ? 3 : c >= 0xe0 ? 2 : c >= 0xc0 ? 1 : 0;
            shown += text[i];
        }
    }
    return shown;
}

static ssize_t write_visible(void* stream, const char* text, size_t size)
{
    int descriptor = *static_cast<int*>(stream);
    std::string shown = visible({text, size});
    for (std::string_view rest = shown; !rest.empty();) {
        ssize_t written = write(descriptor, rest.data(), rest.size());
        // Don't retry after EINTR: a signal must be able to end the wait for a stopped terminal.
        if (written < 0)
            return 0; // reports an error to the stream
        rest.remove_prefix(size_t(written));
    }
    return ssize_t(size);
}

static void protect(FILE*& stream, int& descriptor, int buffering)
{
    if (!isatty(descriptor))
        return;
    if (FILE* safe = fopencookie(&descriptor, "w", {nullptr, write_visible, nullptr, nullptr})) {
        setvbuf(safe, nullptr, buffering, BUFSIZ);
        stream = safe;
    }
}

// O_PATH makes reading and writing fail, as they do on a closed stream.
void occupy_closed_streams()
{
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0)
            open("/", O_PATH); // takes the lowest free number
}

void protect_standard_streams()
{
    occupy_closed_streams();
    // Writes whole lines, because parallel programs, as under `make -j', may share this stream.
    setvbuf(stderr, nullptr, _IOLBF, BUFSIZ);
    static int output = STDOUT_FILENO, errors = STDERR_FILENO;
    protect(stdout, output, _IOLBF);
    protect(stderr, errors, _IOLBF);
}
