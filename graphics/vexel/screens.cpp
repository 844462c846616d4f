// The windows, and the texts in two of them.

#include "screens.hpp"

#include "colors.hpp"
#include "frames.hpp"
#include "joined.hpp"
#include "texts.hpp"

#include <X11/Xatom.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <string>
#include <vector>

static Window create_window(int x, int y, int w, int h, const char* title, const char* icon,
                            long events, int argc, char** argv)
{
    Window window = XCreateSimpleWindow(dpy, RootWindow(dpy, screen), x, y, unsigned(w),
                                        unsigned(h), 5, foreground, background);
    describe_window(window, title, icon, x, y, w, h, argv, argc);
    accept_closing(window);
    XSetWindowColormap(dpy, window, cmap);
    XSelectInput(dpy, window, events);
    return window;
}

void create_windows(int argc, char** argv)
{
    const int W = screen_width(), H = screen_height();
    canvas = create_window(xposition, yposition, width, height, "Vexel", "Vexel",
                           KeyPressMask | ButtonPressMask | ButtonReleaseMask | ButtonMotionMask |
                               ExposureMask | StructureNotifyMask,
                           argc, argv);
    if (size_given || restfile)
        keep_size(canvas);
    XChangeProperty(dpy, canvas, XA_WM_CLASS, XA_STRING, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>("vexel"), 5);
    const long events = ExposureMask | KeyPressMask;
    info = create_window(0, H / 2, W / 3, H / 4, "Info", "Info", events, argc, argv);
    help = create_window(W / 2, 0, W / 2, H * 4 / 6, "Help", "Help", events, argc, argv);
    for (Window window : {info, help})
        XSetWindowBorder(dpy, window, 0);
}

void install_wheel()
{
    init_color({startcolor, mincolindex, numcolors}, numwheels, "vexel", "Vexel", 0);
}

// ---- Texts

using text_lines = std::vector<std::string>;

constexpr int margin_left = 10, margin_top = 20;

static int line_spacing()
{
    return measure(Data_GC[1]).height + 5;
}

static void print_lines(Window window, const text_lines& lines)
{
    XClearWindow(dpy, window);
    const int spacing = line_spacing();
    int y = margin_top;
    for (const std::string& line : lines) {
        print(window, Data_GC[1], margin_left, y, "%s", line.c_str());
        y += &line == &lines.front() ? 2 * spacing : spacing;
    }
}

[[gnu::format(printf, 1, 2)]] static std::string text(const char* format, ...)
{
    char result[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(result, sizeof result, format, arguments);
    va_end(arguments);
    return result;
}

static std::string range_line(char axis, double low, double range, int pixels)
{
    const auto value = [&](double number) { return as_text(number, range / pixels); };
    return text("min_%c = %s  %c_rng = %s  max_%c = %s", axis, value(low).c_str(), axis,
                value(range).c_str(), axis, value(low + range).c_str());
}

static text_lines info_lines()
{
    int x, y;
    Window child;
    XTranslateCoordinates(dpy, canvas, RootWindow(dpy, screen), 0, 0, &x, &y, &child);
    const rectangle& s = shown;
    text_lines lines = {"Current values are as follows : ",
                        text("Using the %s map with geometry = %dx%d+%d+%d", Maps[mapindex].name,
                             width, height, x, y),
                        text("width = %d height = %d run = %d", width, height, run),
                        text("minvexel = %lf minexp = %lf maxexp = %lf", minvexel, minexp, maxexp),
                        text("settle = %d  dwell = %d start_x = %lf", settle, dwell, start_x),
                        range_line('a', s.min_a, s.a_range, width),
                        range_line('b', s.min_b, s.b_range, height),
                        Rflag ? "pseudo-random forcing"
                              : "periodic forcing = " +
                                    (has_pattern ? digits(pattern, pattern_length) : "01")};
    if (has_map_sequence)
        lines.push_back("function forcing = " + digits(map_sequence, map_sequence_length));
    lines.push_back(
        text("numcolors = %d delay = %d stripe interval = %d", numcolors, delay, stripe_interval));
    return lines;
}

void print_info()
{
    if (info_up)
        print_lines(info, info_lines());
}

static text_lines help_lines()
{
    return {"During run-time, interactive control can be exerted via : ",
            "Mouse buttons allow rubber-banding of a zoom box",
            "< halves the 'dwell', > doubles the 'dwell'",
            "[ halves the 'settle', ] doubles the 'settle'",
            "D flushes the drawing buffer",
            "d descends a ladder of windows created via the u or U keys",
            "e or E recalculates color indices",
            "f saves program state to a file",
            "F saves window to a PPM file",
            "h or H or ? displays this message",
            "i decrements, I increments the stripe interval",
            "KJMN increase/decrease minimum negative exponent",
            "m increments the map index, changing maps",
            "p or P reverses the colormap for negative/positive exponents",
            "r redraws without recalculating",
            "R redraws, recalculating with new dwell and settle values",
            "s or S spins the colorwheel",
            "u pops back up to the last zoom",
            "U pops back up to the first picture",
            "v or V displays the values of various settings",
            "w decrements, W increments the color wheel index",
            "x or X clears the window",
            "",
            "q or Q exits"};
}

void print_help()
{
    print_lines(help, help_lines());
}

// Enlarges a window that is too small for the lines.
static void make_room(Window window, const text_lines& lines)
{
    XWindowAttributes now;
    XGetWindowAttributes(dpy, window, &now);
    int width = now.width;
    for (const std::string& line : lines)
        width = std::max(width, text_width(Data_GC[1], line.c_str()) + 2 * margin_left);
    const int height = margin_top + int(lines.size() + 1) * line_spacing();
    XResizeWindow(dpy, window, unsigned(width), unsigned(std::max(now.height, height)));
}

static void toggle(Window window, bool& up, text_lines (*lines)())
{
    up = !up;
    if (up) {
        make_room(window, lines());
        XMapRaised(dpy, window);
    } else {
        XUnmapWindow(dpy, window);
    }
}

void toggle_info()
{
    toggle(info, info_up, info_lines);
}

void toggle_help()
{
    toggle(help, help_up, help_lines);
}
