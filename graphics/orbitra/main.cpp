// orbitra draws pictures of iterated maps of the plane. Its loop computes one point, and then
// handles the events that have arrived.

#include "colors.hpp"
#include "drawing.hpp"
#include "engine.hpp"
#include "keys.hpp"
#include "mouse.hpp"
#include "scan.hpp"
#include "screens.hpp"
#include "windows.hpp"

#include <algorithm>
#include <ctime>

static void init_data()
{
    numcolors = color_cells();
    if (numcolors <= 16) {
        STARTCOLOR = 3;
        MINCOLINDEX = 6;
    } else {
        MINCOLINDEX = std::min(MINCOLINDEX, numcolors - 1);
    }
    numfreecols = numcolors - MINCOLINDEX;
    lowrange = MINCOLINDEX - STARTCOLOR;
    start_color = vexel || (mandel && find) ? MINCOLINDEX : STARTCOLOR;
    srand48(std::time(nullptr));
}

static void close_window(plot_window& window)
{
    if (!others_up(window))
        Cleanup(0);
    const bool both_up = canvas.up && lyajec.up;
    if (both_up && (&window == &canvas || &window == &lyajec)) {
        hide(window); // the program ends when the other main window is closed too
    } else if (window.close_key) {
        run_command(window.close_key, window);
    } else {
        showbar = 0;
        hide(window);
    }
}

// Joins several exposures of a window, to repaint them at once.
static void add_exposure(XRectangle& all, const XExposeEvent& event)
{
    int left = event.x, top = event.y, right = left + event.width, bottom = top + event.height;
    if (all.width) {
        left = std::min<int>(left, all.x);
        top = std::min<int>(top, all.y);
        right = std::max(right, all.x + all.width);
        bottom = std::max(bottom, all.y + all.height);
    }
    all = {short(left), short(top), static_cast<unsigned short>(right - left),
           static_cast<unsigned short>(bottom - top)};
}

static void handle(XEvent& event, plot_window& window)
{
    const bool curve_window = &window == &colwin;
    switch (event.type) {
    case KeyPress:
        Getkey(event.xkey);
        break;
    case ButtonPress:
        curve_window ? StartSegments(event.xbutton) : StartRubberBand(window, event.xbutton);
        break;
    case MotionNotify:
        curve_window ? TrackSegments(event.xmotion) : TrackRubberBand(window, event.xmotion);
        break;
    case ButtonRelease:
        curve_window ? EndSegments() : EndRubberBand(window, event.xbutton);
        break;
    case Expose:
        add_exposure(window.exposed, event.xexpose);
        break;
    case ConfigureNotify:
        resize(window);
        break;
    case ClientMessage:
        if (asks_to_close(event))
            close_window(window);
    }
}

static void main_event()
{
    if (run) {
        comporbitra();
        increment();
    }
    for (int n = queued_events(run || demo); n > 0; --n) {
        XEvent event;
        XNextEvent(dpy, &event);
        if (plot_window* window = find_window(event.xany.window))
            handle(event, *window);
    }
    redisplay_exposed();
}

int main(int argc, char** argv)
{
    parseargs(argc, argv);
    open_display("orbitra");
    const bool introduce = mapindex < 0;
    init_data();
    if (show) {
        if (introduce)
            Change_Parms(0);
        show_defaults();
    }
    setupmem();
    open_colors(STARTCOLOR);
    create_windows(argc, argv);
    if (introduce)
        Title_Page(0);
    place_orbits(orbit_area.width, orbit_area.height);
    Raise_Maps();
    Draw_Diagonal(trajec);
    do
        main_event();
    while (run || !demo);
    Cleanup(0);
}
