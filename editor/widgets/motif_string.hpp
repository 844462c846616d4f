// Texts as Motif has them.
#pragma once

#include "x11/x_headers.hpp"

#include <X11/Xft/Xft.h>
#include <string>
#include <string_view>

// One for WIDGET to show, for as long as it is needed. The widget gets the fonts of letters that its own
// lacks.
class motif_string {
    XmString string = nullptr;
    bool has_own_fonts = true; // of the server; others want texts in UTF-8

    void add(Widget widget, XftFont* font, const std::string& text);

public:
    motif_string(Widget widget, std::string_view text);
    ~motif_string() { XmStringFree(string); }
    motif_string(const motif_string&) = delete;
    motif_string& operator=(const motif_string&) = delete;
    operator XmString() const { return string; }
};
