// Text in Motif's format.
#pragma once

#include "x11/x_headers.hpp"

#include <X11/Xft/Xft.h>
#include <string>
#include <string_view>

// A text for WIDGET to show, freed with this object. Adds fonts to the widget for characters that
// its own fonts lack.
class motif_string {
    XmString string = nullptr;
    // Whether the widget has fonts of the X server, which need text in Latin-1. Otherwise, it has
    // an Xft font, which needs UTF-8.
    bool has_own_fonts = true;

    void add(Widget widget, XftFont* font, const std::string& text);

public:
    motif_string(Widget widget, std::string_view text);
    ~motif_string() { XmStringFree(string); }
    motif_string(const motif_string&) = delete;
    motif_string& operator=(const motif_string&) = delete;
    operator XmString() const { return string; }
};
