// Texts in windows.
#pragma once

#include <X11/Xlib.h>

struct font_size {
    int width, ascent, height; // the width is that of the letter X
};

font_size measure(GC gc);
int text_width(GC gc, const char* text);

// Prints with the base line at y; a tab is eight blanks.
[[gnu::format(printf, 5, 6)]] void print(Window window, GC gc, int x, int y, const char* format,
                                         ...);
