// Drawing the rubber band. It is drawn in exclusive-or mode, so drawing it again removes it.

#include "rubber_band.hpp"

#include "display.hpp"

static void outline(Window window, const rubber_band& band)
{
    short x0 = short(band.x0), y0 = short(band.y0), x1 = short(band.x1), y1 = short(band.y1);
    XPoint corners[] = {{x0, y0}, {x0, y1}, {x1, y1}, {x1, y0}, {x0, y0}};
    XDrawLines(dpy, window, RubberGC, corners, 5, CoordModeOrigin);
}

void rubber_band::start(Window window, int x, int y)
{
    if (dragged)
        outline(window, *this);
    dragged = true;
    x0 = x1 = x;
    y0 = y1 = y;
    outline(window, *this);
}

void rubber_band::track(Window window, int x, int y)
{
    if (!dragged)
        return;
    outline(window, *this);
    bool grows = x >= x0 && y >= y0;
    x1 = grows ? x : x0;
    y1 = grows ? y : y0;
    outline(window, *this);
}

bool rubber_band::end(Window window)
{
    if (!dragged)
        return false;
    outline(window, *this);
    dragged = false;
    return x1 > x0 && y1 > y0;
}
