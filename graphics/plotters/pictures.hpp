// Pictures in numbered colours. Everything is drawn into a window, and into a copy of it.
#pragma once

#include "display.hpp"

#include <vector>

class picture {
public:
    Window window = None;
    int width = 0, height = 0;
    Pixmap copy = None;    // looks like the window
    Pixmap numbers = None; // the colour number of each pixel; None: `copy` contains these numbers

    // Creates a black picture of a new size. Closing the display frees it.
    void create(int width, int height);

    // Points that wait to be drawn, by colour.
    static constexpr int list_size = 1024;
    int counts[color_slots] = {};
    XPoint points[color_slots][list_size];
};

// Graphics contexts for picture::numbers. Entry N sets pixels to N.
inline GC Number_GC[color_slots];

inline std::vector<picture*> all_pictures;

// Calls request(pixmap, gc) for each pixmap of the picture, but not for its window.
template <class Request> void draw_copies(const picture& to, int color, Request request)
{
    request(to.copy, Data_GC[color]);
    if (to.numbers)
        request(to.numbers, Number_GC[color]);
}

template <class Request> void draw(Window window, const picture& to, int color, Request request)
{
    request(window, Data_GC[color]);
    draw_copies(to, color, request);
}

template <class Request> void draw(const picture& to, int color, Request request)
{
    draw(to.window, to, color, request);
}

void fill(const picture& to, int color, int x, int y, int width, int height);
void fill_copies(const picture& to, int color, int x, int y, int width, int height);

// Shows a part of the picture in its window, or in another one.
void repaint(const picture& from, int x, int y, int width, int height);
void repaint(Window window, const picture& from, int x, int y, int width, int height);

// The colour number of each pixel, row by row from the top.
std::vector<unsigned char> color_numbers(const picture& from);

// ---- Single points are collected by colour and drawn in batches.

void InitBuffer(picture& to); // forgets waiting points
void FlushBuffer(picture& to, int first = 0, int last = color_slots);

void draw_list(picture& to, int color);

inline void BufferPoint(picture& to, int color, int x, int y)
{
    if (to.counts[color] == picture::list_size)
        draw_list(to, color);
    to.points[color][to.counts[color]++] = {short(x), short(y)};
}
