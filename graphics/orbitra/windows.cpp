#include "windows.hpp"

#include "colors.hpp"
#include "curves.hpp"
#include "drawing.hpp"
#include "engine.hpp"
#include "scan.hpp"
#include "screens.hpp"
#include "stored_picture.hpp"
#include "texts.hpp"

#include <X11/cursorfont.h>

#include <algorithm>
#include <utility>

constexpr char ctrl_v = 'V' - '@';

plot_window canvas = {"Basins of Attraction", "Orbitra", 'q', &main_area, &pixcan};
plot_window lyajec = {"Lyapunov Exponents", "Lyapunov", 'q', &main_area, &pixlya};
plot_window trajec = {
    "Point Trajectories", "Orbits", 'p', &orbit_area, &pixtra, nullptr, &portrait};
plot_window crijec = {"Critical Curves", "Curves", 'C', &curve_area, &pixcri, nullptr, &critical};
plot_window prejec = {"Pre-Critical Curves", "Pre-Curves", 'N', &main_area, &pixpre};
plot_window colwin = {"Index Map", "Index Map", ctrl_v, nullptr, &pixcol, nullptr, &adjcol};
plot_window hisbar = {"Color Index", "Color Index", 0, nullptr, &pixbar, fillbar};
plot_window info = {"Parameter Values", "Info", 'I', nullptr, nullptr, Show_Info};
plot_window help = {"Help", "Help", 'h', nullptr, nullptr, print_help};

// Takes the place of `trajec` for the title page and the list of maps. Some desktops maximize such a
// large window, and then ignore a smaller size.
static plot_window full_screen = {"Introducing", "Orbits", 'p', &orbit_area};

static plot_window* const all_windows[] = {&canvas, &trajec, &crijec, &prejec, &lyajec,
                                           &hisbar, &colwin, &help,   &info};

plot_window* find_window(Window id)
{
    for (plot_window* window : all_windows)
        if (window->id == id)
            return window;
    return nullptr;
}

void create_windows(int argc, char** argv)
{
    const int W = screen_width(), H = screen_height();
    const font_size letter = measure(Data_GC[1]);
    auto right = [&](int width) { return std::max(0, W - width); };
    const int help_width = 70 * letter.width;
    const struct {
        plot_window& window;
        int x, y, width, height;
    } places[] = {
        {full_screen, 0, 0, W, H},
        {trajec, 0, 0, orbit_area.width, orbit_area.height},
        {lyajec, right(main_area.width), std::max(0, H - main_area.height), main_area.width,
         main_area.height},
        {canvas, 0, std::max(0, H - main_area.height), main_area.width, main_area.height},
        {crijec, right(curve_area.width), 0, curve_area.width, curve_area.height},
        {colwin, W - 276, H - 276, 256, 256},
        {hisbar, right(70), 0, 50, 480},
        {prejec, 0, 0, main_area.width, main_area.height},
        {info, 0, 0, 130 * letter.width, 27 * letter.height},
        {help, std::min(130 * letter.width + 20, right(help_width + 10)), 0, help_width,
         help_height()},
    };
    const Cursor hand = XCreateFontCursor(dpy, XC_hand2);
    for (const auto& [window, x, y, width, height] : places) {
        window.id = XCreateSimpleWindow(dpy, RootWindow(dpy, screen), x, y, unsigned(width),
                                        unsigned(height), 5, foreground, background);
        describe_window(window.id, window.title, window.icon, x, y, width, height, argv, argc);
        if (window.shown && size_given)
            keep_size(window.id);
        accept_closing(window.id);
        XSetWindowColormap(dpy, window.id, cmap);
        long events = KeyPressMask | ExposureMask;
        if (window.shown || &window == &colwin)
            events |= ButtonPressMask | ButtonReleaseMask | ButtonMotionMask;
        if (window.shown) {
            events |= StructureNotifyMask;
            XDefineCursor(dpy, window.id, hand);
        }
        XSelectInput(dpy, window.id, events);
        if (window.pixmap) {
            window.pixmap->create(width, height);
            window.pixmap->window = window.id;
        }
    }
    hold_main(vexel ? lyajec : canvas);
}

void raise(plot_window& window)
{
    XMapRaised(dpy, window.id);
    window.up = true;
}

void hide(plot_window& window)
{
    if (!others_up(window))
        return;
    XUnmapWindow(dpy, window.id);
    window.up = false;
}

bool others_up(const plot_window& window)
{
    return std::any_of(std::begin(all_windows), std::end(all_windows),
                       [&](const plot_window* other) { return other != &window && other->up; });
}

void set_shown(plot_window& window, bool up)
{
    if (up)
        raise(window);
    else
        hide(window);
    if (window.setting)
        *window.setting = window.up;
}

void hold_main(plot_window& window)
{
    FlushBuffer(main_picture());
    which = &window;
}

picture& main_picture()
{
    return *which->pixmap;
}

plot_window& other_main()
{
    return which == &canvas ? lyajec : canvas;
}

void install_wheel()
{
    init_color({STARTCOLOR, MINCOLINDEX, numcolors}, numwheels, "orbitra", "Orbitra", numattrs);
}

void Raise_Maps()
{
    auto show_empty = [](plot_window& window) {
        raise(window);
        Clear(window);
    };
    if (vexel == 1) // this mode has no main picture, so show the orbits
        portrait = 1;
    if (precrit == 1 || precrit == 2 || (precrit >= 4 && precrit <= 6))
        show_empty(prejec);
    if (critical)
        show_empty(crijec);
    if (vexel != 1) {
        hold_main(vexel ? lyajec : canvas);
        show_empty(*which);
    }
    if (showbar == 1)
        raise(hisbar);
    if (adjcol)
        raise(colwin);
    if (portrait)
        show_empty(trajec);
    else
        hide(trajec);
    install_wheel();
    fillbar();
}

// ---- The orbit window

void name_orbits()
{
    const char* title = vexel       ? "Bifurcation Diagrams"
                        : histogram ? "Histogram of Point Trajectories"
                                    : "Point Trajectories";
    XStoreName(dpy, trajec.id, title);
}

static void exchange_with_full_screen()
{
    XUnmapWindow(dpy, trajec.id);
    std::swap(trajec.id, full_screen.id);
    pixtra.window = trajec.id;
    full_screen.up = !full_screen.up;
}

void place_orbits(int width, int height)
{
    if (full_screen.up)
        exchange_with_full_screen();
    int left = std::max(0, screen_width() / 2 - main_area.width / 2);
    int top = std::max(27, screen_height() / 2 - main_area.height / 2) + 30;
    XMoveResizeWindow(dpy, trajec.id, left, top, unsigned(width), unsigned(height));
    name_orbits();
}

void spread_orbits(int corner)
{
    exchange_with_full_screen();
    XMoveResizeWindow(dpy, trajec.id, corner, corner, unsigned(screen_width()),
                      unsigned(screen_height()));
}

// ---- Painting

void Clear(plot_window& window)
{
    if (!window.shown)
        return;
    int more = &window == &trajec && xmargin && ymargin;
    InitBuffer(*window.pixmap);
    draw(window.id, *window.pixmap, 0, [&](Drawable drawable, GC gc) {
        XFillRectangle(dpy, drawable, gc, &window == &trajec ? xmargin : 0,
                       &window == &trajec ? ymargin : 0, unsigned(window.shown->width + more),
                       unsigned(window.shown->height + more));
    });
    window.axes = window.diagonal = false;
    if (&window == &trajec && axes)
        Draw_Axes(trajec);
}

void expose_all(plot_window& window)
{
    const picture& shown = *window.pixmap;
    window.exposed = {0, 0, static_cast<unsigned short>(shown.width),
                      static_cast<unsigned short>(shown.height)};
}

void AllFlushBuffer()
{
    for (picture* drawn : {&main_picture(), &pixtra, &pixpre})
        FlushBuffer(*drawn);
}

static void redisplay(plot_window& window, XRectangle part)
{
    if (window.pixmap)
        repaint(window.id, *window.pixmap, part.x, part.y, part.width, part.height);
    if (window.print)
        window.print();
    if (&window == &trajec && showbar == 2)
        fillbar();
    // Draw the lines over the picture again, but only in this part, where repainting has removed
    // them. Elsewhere, a second drawing in exclusive-or mode would erase them.
    XSetClipRectangles(dpy, RubberGC, 0, 0, &part, 1, Unsorted);
    if (std::exchange(window.diagonal, false))
        Draw_Diagonal(window);
    if (std::exchange(window.axes, false))
        Draw_Axes(window);
    if (&window == &colwin)
        drawmap(curve);
    XSetClipMask(dpy, RubberGC, None);
}

void redisplay_exposed()
{
    for (plot_window* window : all_windows)
        if (window->exposed.width)
            redisplay(*window, std::exchange(window->exposed, {}));
}

static void resize_main(int width, int height)
{
    main_area.width = width;
    main_area.height = height;
    for (plot_window* other : {&canvas, &lyajec, &prejec}) {
        XResizeWindow(dpy, other->id, unsigned(width), unsigned(height));
        other->pixmap->create(width, height);
    }
    setupmem();
    for (plot_window* window : {&canvas, &lyajec, &trajec, &crijec, &prejec})
        Clear(*window);
    restart();
}

static void resize_orbits(int width, int height)
{
    orbit_area.width = width;
    orbit_area.height = height;
    if (histogram)
        HistoMem();
    pixtra.create(width, height);
    Clear(trajec);
}

static void resize_curves(int width, int height)
{
    curve_area.width = width;
    curve_area.height = height;
    pixcri.create(width, height);
    Clear(crijec);
    if (critical)
        draw_orbits(crijec, critical_curve);
}

void resize(plot_window& window)
{
    XWindowAttributes now;
    XGetWindowAttributes(dpy, window.id, &now);
    // resize_main() gives all windows of the main picture the same size. If the window manager
    // refuses to resize a window, the window reports its old size again. Such a report counts only
    // if it is from the main window: otherwise, the windows would resize each other forever.
    const bool same = now.width == window.width && now.height == window.height;
    window.width = now.width;
    window.height = now.height;
    if (same && window.shown == &main_area && &window != which)
        return;
    if (!window.shown || (now.width == window.shown->width && now.height == window.shown->height))
        return;
    if (window.shown == &orbit_area)
        resize_orbits(now.width, now.height);
    else if (window.shown == &curve_area)
        resize_curves(now.width, now.height);
    else
        resize_main(now.width, now.height);
}

void Cleanup(int status)
{
    XCloseDisplay(dpy);
    std::exit(status);
}
