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

// The second set of control characters stands for ESC and another one. In UTF-8 its codes are also
// parts of letters, but behind C2 they are such characters again.
static std::string visible(std::string_view text)
{
    static const bool utf8 = is_utf8();
    constexpr char page_end = '\f'; // of a listing: to terminals, a line
    std::string shown;
    int rest = 0; // bytes of a letter that are still to come
    for (size_t i = 0; i < text.size(); ++i) {
        auto c = static_cast<unsigned char>(text[i]);
        bool second_set = c >= 0x80 && c < 0xa0;
        if (rest > 0 && c >= 0x80 && c < 0xc0) {
            --rest;
            shown += text[i];
            continue;
        }
        rest = 0;
        if (utf8 && c == 0xc2 && i + 1 < text.size() && (text[i + 1] & 0xe0) == 0x80)
            continue; // the next byte tells which
        if (second_set) {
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
        if (written < 0) // also when a signal ends the waiting for a terminal that has been stopped
            return 0;    // an error to this kind of stream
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

// What has been opened as a path only can be neither read nor written, like what is closed.
void occupy_closed_streams()
{
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0)
            open("/", O_PATH); // takes the lowest free number
}

void protect_standard_streams()
{
    occupy_closed_streams();
    // Of programs that run side by side, as under `make -j', whole lines mix.
    setvbuf(stderr, nullptr, _IOLBF, BUFSIZ);
    static int output = STDOUT_FILENO, errors = STDERR_FILENO;
    protect(stdout, output, _IOLBF);
    protect(stderr, errors, _IOLBF);
}
