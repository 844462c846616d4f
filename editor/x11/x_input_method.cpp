// Finds the letters for keys, including letters that need several keys, such as an accent and a
// vowel. The X library has tables for these. Input methods that are separate programs are not used.

#include "core/services.hpp"
#include "text/letters.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"

#include <clocale>
#include <string>

void x_init_letters(const device* d)
{
    x_data(d)->types_utf_8 = locale_is_utf_8();
}

// One input context serves all frames of a device, so it belongs to the root window.
static Window window_of_input_context(Display* display)
{
    return DefaultRootWindow(display);
}

static void open_input_method(x_device_data* data)
{
    // The library selects its tables by the locale, so the user's locale is set while it opens them.
    std::string own = std::setlocale(LC_CTYPE, nullptr);
    if (!std::setlocale(LC_CTYPE, "") || !XSupportsLocale())
        std::setlocale(LC_CTYPE, "C.UTF-8");
    XSetLocaleModifiers("@im=none");
    data->input_method = XOpenIM(data->display, nullptr, nullptr, nullptr);
    if (data->input_method) {
        Window window = window_of_input_context(data->display);
        data->input_context =
            XCreateIC(data->input_method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                      XNClientWindow, window, XNFocusWindow, window, nullptr);
    }
    if (data->input_context)
        XSetICFocus(data->input_context);
    std::setlocale(LC_CTYPE, own.c_str());
}

// Return the letter of a Latin-1 keysym, or of one that is 0x1000000 plus a Unicode value. Return 0
// for other keysyms, and for ASCII.
static char32_t letter_of(KeySym keysym)
{
    constexpr KeySym unicode = 0x1000000;
    KeySym code = keysym >= unicode ? keysym - unicode : keysym;
    bool is_letter = code >= XK_nobreakspace && code <= (code == keysym ? XK_ydiaeresis : 0x10ffff);
    return is_letter ? char32_t(code) : 0;
}

// Whether a key needs the input method's tables: accents, the Compose key, keys of Khmer and Arabic
// that type two letters, and letters whose keysyms are older than Unicode.
static bool is_in_tables(XKeyEvent* key)
{
    constexpr KeySym first_dead = XK_dead_grave, first_function = 0xfe00;
    char text[8];
    KeySym keysym = NoSymbol;
    XLookupString(key, text, sizeof text, &keysym, nullptr);
    KeySym page = keysym & ~KeySym(0xff);
    return (keysym > XK_ydiaeresis && keysym < first_function) ||
           (keysym >= first_dead && keysym < 0xff00) || keysym == XK_Multi_key ||
           page == 0x1001700 || page == 0x100fe00;
}

// The input method is opened when a key first needs its tables, because reading them is slow.
// Until then, return null.
static XIC input_context_for(const device* d, XKeyEvent* key)
{
    x_device_data* data = x_data(d);
    if (!data->input_context && !data->has_no_input_method && is_in_tables(key)) {
        open_input_method(data);
        data->has_no_input_method = !data->input_context;
    }
    return data->input_context;
}

void x_close_input_method(device* d)
{
    x_device_data* data = x_data(d);
    if (data->input_context)
        XDestroyIC(data->input_context);
    if (data->input_method)
        XCloseIM(data->input_method);
}

bool x_key_begins_letter(const device* d, XKeyEvent* key, bool is_command)
{
    XIC context = input_context_for(d, key);
    if (!context)
        return false;
    if (is_command) {
        XFree(Xutf8ResetIC(context));
        return false;
    }
    return XFilterEvent(reinterpret_cast<XEvent*>(key), window_of_input_context(key->display));
}

KeySym x_look_up_key(const device* d, XKeyEvent* key, std::string* text)
{
    char bytes[200];
    KeySym keysym = NoSymbol;
    XIC context = x_data(d)->input_context;
    if (context) {
        Status status;
        int count = Xutf8LookupString(context, key, bytes, sizeof bytes, &keysym, &status);
        if (status == XLookupChars || status == XLookupBoth)
            text->assign(bytes, size_t(count));
        if (status == XLookupChars || status == XLookupNone)
            keysym = NoSymbol;
    } else {
        XLookupString(key, bytes, sizeof bytes, &keysym, nullptr);
        if (char32_t letter = letter_of(keysym))
            text->assign(bytes, size_t(put_letter(letter, bytes)));
    }
    return keysym;
}
