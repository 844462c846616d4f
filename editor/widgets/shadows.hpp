// Draws raised and sunken edges of widgets, and computes the lighter and darker colours for them.
#pragma once

#include "x11/x_headers.hpp"

constexpr Pixel unset_pixel = Pixel(-1); // the widget chooses the colour

struct shadow_pixels {
    Pixel top, bottom;
};
// Return WANTED, but replace colours that are unset, or equal to FOREGROUND or BACKGROUND, by shades
// of BACKGROUND. On a screen without shades, a colour may still be FOREGROUND or BACKGROUND.
shadow_pixels shadows_of(Widget widget, Pixel foreground, Pixel background, shadow_pixels wanted);

// Return BACKGROUND with its components multiplied by FACTOR, or FALLBACK on failure.
Pixel scaled_pixel(Widget widget, Pixel background, double factor, Pixel fallback);

int brightness(const XColor& color);
Pixmap make_gray_stipple(Widget widget); // has every other pixel set

// Set VALUES for a context that fills with PATTERN, and return the mask of the values set. If
// PATTERN is None, return 0. A bitmap is drawn in the context's colours, a pixmap in its own.
unsigned long fill_with_pattern(Display* display, Pixmap pattern, XGCValues* values);

struct shadow_gcs {
    GC top, bottom;

    shadow_gcs exchanged() const { return {bottom, top}; }
};

struct pixel_area {
    int x, y, width, height;
};
// Draw a raised frame. Exchange the contexts to draw a sunken one.
void draw_shadow_frame(Display* display, Window window, shadow_gcs gcs, const pixel_area& area,
                       int thickness);
