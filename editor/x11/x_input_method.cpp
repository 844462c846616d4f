// Letters that are not on a key of their own: accents typed before the letter, and everything outside
// of ASCII. The X library's tables know what keys give together; here it has no say in where keys go.

#include "core/symbols.hpp"
#include "lisp/calls.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"

#include <clocale>
#include <string>

static constinit struct {
    symbol_global utf_8_locale_p{"utf-8-locale-p"};
} symbols;

void define_input_method_symbols()
{
    define_symbol_globals(symbols);
}

static bool locale_is_utf_8()
{
    return as_symbol(symbols.utf_8_locale_p).function != unbound_marker &&
           call_lisp(symbols.utf_8_locale_p) != nil;
}

// The window that the library's tables are asked for; keys never go there.
static Window window_of_input_context(Display* display)
{
    return DefaultRootWindow(display);
}

void x_open_input_method(device* d)
{
    x_device_data* data = x_data(d);
    data->types_utf_8 = locale_is_utf_8();
    // The library takes its tables by the locale. The editor itself has none.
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

void x_close_input_method(device* d)
{
    x_device_data* data = x_data(d);
    if (data->input_context)
        XDestroyIC(data->input_context);
    if (data->input_method)
        XCloseIM(data->input_method);
    data->input_context = nullptr;
    data->input_method = nullptr;
}

bool x_key_begins_letter(const device* d, XKeyEvent* key, bool is_command)
{
    XIC context = x_data(d)->input_context;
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
    }
    return keysym;
}
