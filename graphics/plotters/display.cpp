// Opens the display, and waits for its events.

#include "display.hpp"

#include "cells.hpp"

#include <X11/Xatom.h>
#include <X11/Xutil.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <standard_streams.hpp>

static Atom protocols, delete_window;

void open_display(const char* program)
{
    occupy_closed_streams(); // otherwise the X connection could become standard output
    dpy = XOpenDisplay(nullptr);
    if (!dpy) {
        std::fprintf(stderr, "%s: cannot open the display \"%s\"\n", program,
                     XDisplayName(nullptr));
        std::exit(1);
    }
    screen = DefaultScreen(dpy);
    displayplanes = DefaultDepth(dpy, screen);
    background = BlackPixel(dpy, screen);
    foreground = WhitePixel(dpy, screen);
    protocols = XInternAtom(dpy, "WM_PROTOCOLS", False);
    delete_window = XInternAtom(dpy, "WM_DELETE_WINDOW", False);
}

int screen_width()
{
    return DisplayWidth(dpy, screen);
}

int screen_height()
{
    return DisplayHeight(dpy, screen);
}

void describe_window(Window window, const char* title, const char* icon, int x, int y, int width,
                     int height, char** argv, int argc)
{
    XSizeHints hints = {};
    hints.flags = PPosition | PSize;
    hints.x = x;
    hints.y = y;
    hints.width = width;
    hints.height = height;
    XSetStandardProperties(dpy, window, title, icon, None, argv, argc, &hints);
}

void keep_size(Window window)
{
    XSizeHints hints;
    long given;
    XGetWMNormalHints(dpy, window, &hints, &given);
    hints.flags |= USSize;
    XSetWMNormalHints(dpy, window, &hints);
}

void accept_closing(Window window)
{
    XSetWMProtocols(dpy, window, &delete_window, 1);
}

bool asks_to_close(const XEvent& event)
{
    return event.type == ClientMessage && event.xclient.message_type == protocols &&
           Atom(event.xclient.data.l[0]) == delete_window;
}

int queued_events(bool busy)
{
    using clock = std::chrono::steady_clock;
    static clock::time_point next;
    if (busy) {
        auto now = clock::now();
        if (now < next)
            return 0;
        next = now + std::chrono::milliseconds(1);
    } else if (!XEventsQueued(dpy, QueuedAfterFlush)) {
        XEvent event;
        XPeekEvent(dpy, &event);
    }
    return XEventsQueued(dpy, QueuedAfterFlush);
}
