// The edges that make widgets stand out or lie deep, and the lighter and darker colours for them.
#pragma once

#include "x11/x_headers.hpp"

constexpr Pixel unset_pixel = Pixel(-1); // of a colour that is to be computed

struct shadow_pixels {
    Pixel top, bottom;
};
// Those that are unset, or no different from the widget's own colours, are shades of BACKGROUND.
// One that is still BACKGROUND afterwards is on a screen that has no shades.
shadow_pixels shadows_of(Widget widget, Pixel foreground, Pixel background, shadow_pixels wanted);

// BACKGROUND with its parts scaled; or FALLBACK.
Pixel scaled_pixel(Widget widget, Pixel background, double factor, Pixel fallback);

Pixmap make_gray_stipple(Widget widget); // every other pixel

// Lets a context fill with PATTERN, if there is one; returns what that adds to the mask. A bitmap gets
// the context's colours; pixmaps as deep as the screen, which is what users' resources become, have
// their own.
unsigned long fill_with_pattern(Display* display, Pixmap pattern, XGCValues* values);

// What is drawn with: on a screen without shades, pass a context that stipples.
struct shadow_gcs {
    GC top, bottom;

    shadow_gcs exchanged() const { return {bottom, top}; }
};

struct pixel_area {
    int x, y, width, height;
};
// Raised; exchange the contexts for what is pressed in.
void draw_shadow_frame(Display* display, Window window, shadow_gcs gcs, const pixel_area& area,
                       int thickness);
