// vexel paints the Lyapunov exponents of one-dimensional maps whose parameter alternates between a
// and b. Its loop computes one pixel, and then handles the events that have arrived.

#include "colors.hpp"
#include "compute.hpp"
#include "cycling.hpp"
#include "files.hpp"
#include "frames.hpp"
#include "keys.hpp"
#include "rubber_band.hpp"
#include "screens.hpp"

#include <algorithm>
#include <cstdlib>
#include <ctime>

static void init_data()
{
    numcolors = std::min(color_cells(), maxcolor);
    if (numcolors <= 16) {
        maxcolor = 16;
        mincolindex = 1;
        startcolor = color_offset = 0;
    }
    mincolindex = std::clamp(mincolindex, 0, numcolors - 1);
    numfreecols = numcolors - mincolindex;
    lowrange = mincolindex - startcolor;
    if (show)
        show_defaults();
    srand48(std::time(nullptr));
}

// ---- The place of the window

static int middle(int all, int part)
{
    return std::max(0, (all - part) / 2);
}

// Moves the window back to the middle if its own border or the window manager's has shifted it.
static void center(bool horizontal, bool vertical)
{
    int x, y;
    Window child;
    XTranslateCoordinates(dpy, canvas, RootWindow(dpy, screen), 0, 0, &x, &y, &child);
    const int W = screen_width(), H = screen_height();
    XWindowChanges moved = {};
    moved.x = middle(W, width + 2 * std::abs((W - width) / 2 - x));
    moved.y = middle(H, height + 2 * std::abs((H - height) / 2 - y));
    XConfigureWindow(dpy, canvas, (horizontal ? CWX : 0) | (vertical ? CWY : 0), &moved);
}

static void show_canvas(int argc, char** argv)
{
    const bool horizontal = xposition < 0, vertical = yposition < 0;
    if (horizontal)
        xposition = middle(screen_width(), width);
    if (vertical)
        yposition = middle(screen_height(), height);
    create_windows(argc, argv);
    XMapRaised(dpy, canvas);
    center(horizontal, vertical);
}

// ---- Events

static void resize()
{
    XWindowAttributes now;
    XGetWindowAttributes(dpy, canvas, &now);
    if (now.width != width || now.height != height) {
        width = now.width;
        height = now.height;
        setupmem();
        pixmap.create(width, height);
        Clear();
        restart();
    }
    print_info();
}

static void zoom(const rubber_band& band)
{
    rectangle part = shown;
    part.min_a += part.a_range * band.x0 / width;
    part.min_b += part.b_range * band.y0 / height;
    part.a_range *= double(band.x1 - band.x0) / width;
    part.b_range *= double(band.y1 - band.y0) / height;
    zoom_to(part);
}

static void redisplay(const XExposeEvent& event)
{
    if (event.window == help)
        print_help();
    else if (event.window == info)
        print_info();
    else
        repaint(pixmap, event.x, event.y, event.width, event.height);
}

static void close_window(Window window)
{
    if (window == help)
        toggle_help();
    else if (window == info)
        toggle_info();
    else
        quit();
}

static void handle(XEvent& event)
{
    static rubber_band band;
    switch (event.type) {
    case KeyPress:
        Getkey(event.xkey);
        break;
    case ButtonPress:
        band.start(canvas, event.xbutton.x, event.xbutton.y);
        break;
    case MotionNotify:
        band.track(canvas, std::min(event.xmotion.x, width), std::min(event.xmotion.y, height));
        break;
    case ButtonRelease:
        if (band.end(canvas))
            zoom(band);
        else // shows points that were drawn under the outline
            repaint(pixmap, 0, 0, width, height);
        break;
    case Expose:
        redisplay(event.xexpose);
        break;
    case ConfigureNotify:
        resize();
        break;
    case ClientMessage:
        if (asks_to_close(event))
            close_window(event.xclient.window);
    }
}

static void main_event()
{
    compvexel();
    for (int n = queued_events(run); n > 0; --n) {
        XEvent event;
        XNextEvent(dpy, &event);
        handle(event);
    }
}

// Shows the finished picture with each colour wheel, without user input.
[[noreturn]] static void demonstrate()
{
    XEvent event;
    XWindowEvent(dpy, canvas, ExposureMask, &event);
    while (run)
        compvexel();
    repaint(pixmap, 0, 0, width, height);
    DemoSpin(startcolor, numcolors, delay, 2, false);
    for (numwheels = 0; numwheels <= last_wheel; ++numwheels) {
        install_wheel();
        XSync(dpy, False);
        Timer(1000);
    }
    quit();
}

int main(int argc, char** argv)
{
    parseargs(argc, argv);
    open_display("vexel");
    if (width < 1)
        width = screen_width();
    if (height < 1)
        height = screen_height();
    setupmem();
    init_data();
    open_colors(startcolor);
    show_canvas(argc, argv);
    pixmap.create(width, height);
    pixmap.window = canvas;
    install_wheel();
    Clear();
    if (restfile) {
        restor_picture();
        if (!run && savefile) // nothing is left to compute
            save_finished();
    }
    if (demo)
        demonstrate();
    while (true)
        main_event();
}
