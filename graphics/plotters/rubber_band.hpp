// The rectangle that the user draws with the mouse to zoom.
#pragma once

#include <X11/Xlib.h>

struct rubber_band {
    bool dragged = false;
    int x0, y0, x1, y1; // where the button went down, and the corner that follows the mouse

    void start(Window window, int x, int y);
    void track(Window window, int x, int y);
    bool end(Window window); // returns false if the rectangle is empty
};
