#include "pictures.hpp"

#include "cells.hpp"

#include <X11/Xutil.h>

#include <algorithm>

void picture::create(int new_width, int new_height)
{
    if (copy)
        XFreePixmap(dpy, copy);
    else
        all_pictures.push_back(this);
    if (numbers)
        XFreePixmap(dpy, numbers);
    width = new_width;
    height = new_height;
    auto pixmap = [&] {
        return XCreatePixmap(dpy, RootWindow(dpy, screen), unsigned(width), unsigned(height),
                             unsigned(displayplanes));
    };
    copy = pixmap();
    numbers = cells_are_simulated() ? pixmap() : None;
    fill_copies(*this, 0, 0, 0, width, height);
    InitBuffer(*this);
}

void fill_copies(const picture& to, int color, int x, int y, int width, int height)
{
    draw_copies(to, color, [&](Drawable drawable, GC gc) {
        XFillRectangle(dpy, drawable, gc, x, y, unsigned(width), unsigned(height));
    });
}

void fill(const picture& to, int color, int x, int y, int width, int height)
{
    XFillRectangle(dpy, to.window, Data_GC[color], x, y, unsigned(width), unsigned(height));
    fill_copies(to, color, x, y, width, height);
}

void repaint(Window window, const picture& from, int x, int y, int width, int height)
{
    XCopyArea(dpy, from.copy, window, Data_GC[0], x, y, unsigned(width), unsigned(height), x, y);
}

void repaint(const picture& from, int x, int y, int width, int height)
{
    repaint(from.window, from, x, y, width, height);
}

std::vector<unsigned char> color_numbers(const picture& from)
{
    std::vector<unsigned char> result(size_t(from.width) * size_t(from.height));
    XImage* image = XGetImage(dpy, from.numbers ? from.numbers : from.copy, 0, 0,
                              unsigned(from.width), unsigned(from.height), AllPlanes, ZPixmap);
    auto next = result.begin();
    for (int y = 0; y < from.height; ++y)
        for (int x = 0; x < from.width; ++x)
            *next++ = static_cast<unsigned char>(XGetPixel(image, x, y));
    XDestroyImage(image);
    return result;
}

void InitBuffer(picture& to)
{
    std::fill_n(to.counts, color_slots, 0);
}

void draw_list(picture& to, int color)
{
    draw(to, color, [&](Drawable drawable, GC gc) {
        XDrawPoints(dpy, drawable, gc, to.points[color], to.counts[color], CoordModeOrigin);
    });
    to.counts[color] = 0;
}

void FlushBuffer(picture& to, int first, int last)
{
    for (int color = first; color < last; ++color)
        if (to.counts[color])
            draw_list(to, color);
}
