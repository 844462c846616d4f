// Changes colours: writes the display's colour cells, or repaints the pictures if it has none.

#include "cells.hpp"

#include "colors.hpp"

#include <X11/Xutil.h>

#include <algorithm>
#include <bit>
#include <cstdint>

// The simulated cells. `pixel` is the pixel value that shows the cell's colour.
static XColor cells[color_slots];
static GC change_gc;

static bool is_writable()
{
    const int kind = DefaultVisual(dpy, screen)->c_class;
    return kind == PseudoColor || kind == GrayScale;
}

bool cells_are_simulated()
{
    return displayplanes > 1 && !is_writable();
}

int color_cells()
{
    return cells_are_simulated() ? color_slots : std::min(DisplayCells(dpy, screen), color_slots);
}

static unsigned long channel(unsigned short value, unsigned long mask)
{
    return (value >> (16 - std::popcount(mask))) * (mask & -mask);
}

static unsigned long nearest_pixel(XColor color)
{
    const Visual* visual = DefaultVisual(dpy, screen);
    if (visual->red_mask)
        return channel(color.red, visual->red_mask) | channel(color.green, visual->green_mask) |
               channel(color.blue, visual->blue_mask);
    XAllocColor(dpy, cmap, &color);
    return color.pixel;
}

static GC new_gc(int function, unsigned long color)
{
    XGCValues values = {};
    values.function = function;
    values.foreground = color;
    values.background = background;
    values.graphics_exposures = False; // otherwise each copy causes an event
    return XCreateGC(dpy, RootWindow(dpy, screen),
                     GCFunction | GCForeground | GCBackground | GCGraphicsExposures, &values);
}

void open_colors(int border)
{
    const bool simulated = cells_are_simulated();
    cmap = DefaultColormap(dpy, screen);
    if (is_writable()) {
        cmap = XCreateColormap(dpy, RootWindow(dpy, screen), DefaultVisual(dpy, screen), AllocAll);
        if (border)
            foreground = unsigned(border);
    }

    for (int i = 0; i < color_slots; ++i)
        cells[i].pixel = unsigned(i);
    if (simulated)
        query_default_cells(cells, color_slots);
    for (int i = 0; i < color_slots; ++i) {
        if (simulated) {
            cells[i].pixel = nearest_pixel(cells[i]);
            Number_GC[i] = new_gc(GXcopy, unsigned(i));
        }
        Data_GC[i] = new_gc(GXcopy, cells[i].pixel);
    }
    XSetForeground(dpy, Data_GC[0], background);
    XSetForeground(dpy, Data_GC[1], WhitePixel(dpy, screen));
    RubberGC = new_gc(GXxor, foreground);
    change_gc = new_gc(GXxor, 0);
}

void query_default_cells(XColor* colors, int count)
{
    if (!cells_are_simulated()) {
        XQueryColors(dpy, DefaultColormap(dpy, screen), colors, count);
        return;
    }
    // Cell 0 is black, 1 white. The others are bright, and differ from their neighbours.
    for (XColor* color = colors; color < colors + count; ++color) {
        int number = int(color->pixel);
        int hls[] = {number * 1375 % 3600, number == 1 ? 1000 : 500, number == 0 ? 0 : 1000};
        set_hls(*color, hls);
    }
}

void query_cells(XColor* colors, int count)
{
    if (!cells_are_simulated()) {
        XQueryColors(dpy, cmap, colors, count);
        return;
    }
    for (XColor* color = colors; color < colors + count; ++color) {
        unsigned long number = color->pixel;
        *color = cells[number];
        color->pixel = number;
    }
}

// Repaints a picture whose colours change. Drawing in exclusive-or mode keeps the outlines and
// texts that are over the picture.
struct cell_writer::repainting {
    const picture* of;
    std::vector<unsigned char> numbers;
    int left, top, right, bottom; // bounds of the points whose number is not 0
    Pixmap difference;
    XImage* image;

    explicit repainting(const picture& painted) : of(&painted), numbers(color_numbers(painted))
    {
        left = of->width;
        top = of->height;
        right = bottom = 0;
        const unsigned char* next = numbers.data();
        for (int y = 0; y < of->height; ++y)
            for (int x = 0; x < of->width; ++x)
                if (*next++) {
                    left = std::min(left, x);
                    right = std::max(right, x + 1);
                    top = std::min(top, y);
                    bottom = y + 1;
                }
        difference = XCreatePixmap(dpy, of->copy, unsigned(of->width), unsigned(of->height),
                                   unsigned(displayplanes));
        image = XCreateImage(dpy, DefaultVisual(dpy, screen), unsigned(displayplanes), ZPixmap, 0,
                             nullptr, unsigned(of->width), unsigned(of->height), 32, 0);
        image->data =
            static_cast<char*>(std::malloc(size_t(image->bytes_per_line) * size_t(image->height)));
        image->byte_order = std::endian::native == std::endian::little ? LSBFirst : MSBFirst;
        XInitImage(image);
    }

    void release()
    {
        XDestroyImage(image);
        XFreePixmap(dpy, difference);
    }

    void draw(const unsigned long (&changes)[color_slots])
    {
        if (changes[0]) {
            left = top = 0;
            right = of->width;
            bottom = of->height;
        }
        if (left >= right)
            return;
        for (int y = top; y < bottom; ++y) {
            const unsigned char* row = &numbers[size_t(y) * size_t(of->width)];
            if (image->bits_per_pixel == 32) {
                auto* pixels = reinterpret_cast<uint32_t*>(image->data + y * image->bytes_per_line);
                for (int x = left; x < right; ++x)
                    pixels[x] = uint32_t(changes[row[x]]);
            } else {
                for (int x = left; x < right; ++x)
                    XPutPixel(image, x, y, changes[row[x]]);
            }
        }
        unsigned width = unsigned(right - left), height = unsigned(bottom - top);
        XPutImage(dpy, difference, Data_GC[0], image, left, top, left, top, width, height);
        for (Drawable drawable : {of->window, of->copy})
            XCopyArea(dpy, difference, drawable, change_gc, left, top, width, height, left, top);
    }
};

cell_writer::cell_writer()
{
    if (cells_are_simulated())
        for (const picture* drawn : all_pictures)
            pictures.emplace_back(*drawn);
}

cell_writer::~cell_writer()
{
    for (repainting& painted : pictures)
        painted.release();
}

void cell_writer::write(int count)
{
    if (!cells_are_simulated()) {
        if (displayplanes > 1)
            XStoreColors(dpy, cmap, Colors, count);
        return;
    }
    unsigned long changes[color_slots] = {};
    bool changed = false;
    for (int i = 0; i < count; ++i) {
        unsigned long number = Colors[i].pixel, pixel = nearest_pixel(Colors[i]);
        changes[number] = cells[number].pixel ^ pixel;
        cells[number] = Colors[i];
        cells[number].pixel = pixel;
        if (changes[number]) {
            changed = true;
            XSetForeground(dpy, Data_GC[number], pixel);
        }
    }
    if (changed)
        for (repainting& painted : pictures)
            painted.draw(changes);
}
