#include "texts.hpp"

#include "display.hpp"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>

static XCharStruct extents(GC gc, const char* text)
{
    int direction, ascent, descent;
    XCharStruct all;
    XQueryTextExtents(dpy, XGContextFromGC(gc), text, int(std::strlen(text)), &direction, &ascent,
                      &descent, &all);
    all.ascent = short(ascent);
    all.descent = short(descent);
    return all;
}

font_size measure(GC gc)
{
    XCharStruct size = extents(gc, "X");
    return {size.width, size.ascent, size.ascent + size.descent};
}

int text_width(GC gc, const char* text)
{
    return extents(gc, text).width;
}

void print(Window window, GC gc, int x, int y, const char* format, ...)
{
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    std::string shown;
    for (const char* next = text; *next; ++next)
        *next == '\t' ? shown.append(8, ' ') : shown.append(1, *next);
    XDrawImageString(dpy, window, gc, x, y, shown.data(), int(shown.size()));
}
