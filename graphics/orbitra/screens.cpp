// The information and the help window.

#include "screens.hpp"

#include "curves.hpp"
#include "drawing.hpp"
#include "engine.hpp"
#include "scan.hpp"
#include "texts.hpp"

#include <cctype>
#include <cstdarg>
#include <cstdio>

namespace {

// Lines of text, one below the other.
struct column {
    Window window;
    int x, y, spacing;

    [[gnu::format(printf, 2, 3)]] void line(const char* format, ...)
    {
        char text[512];
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(text, sizeof text, format, arguments);
        va_end(arguments);
        print(window, Data_GC[1], x, y, "%s", text);
        y += spacing;
    }
};

bool same_part(const area& one, const area& other)
{
    return one.min_x == other.min_x && one.min_y == other.min_y && one.x_range == other.x_range &&
           one.y_range == other.y_range;
}

void show_parameters(column& left)
{
    if (map != &Maps[two_column_map]) {
        for (int k = 0; k < map->shown; ++k)
            left.line("   %c=%lf", parameter_letter(k), params[size_t(k)]);
        return;
    }
    left.line("       X             Y");
    for (int k = 0; k < map->shown; ++k)
        left.line(" %c = %8.4f  %c = %8.4f", parameter_letter(k), params[size_t(k)],
                  parameter_letter(k + 12), params[size_t(k) + 12]);
}

void show_settings(column& right)
{
    const area &a = main_area, &o = orbit_area, &c = curve_area;
    char curves[64] = "";
    if (c.width != a.width || c.height != a.height)
        std::snprintf(curves, sizeof curves, ", cwidth=%d, cheight=%d", c.width, c.height);
    right.line("width = %d, height = %d, run = %d%s", a.width, a.height, run, curves);
    right.line("settle = %d, dwell = %d, maxcrit = %d", settle, dwell, maxcrit);
    right.line("delta = %6.5f, cdelta = %6.5f, radius = %d", delta, cdelt, maxradius);
    if (vexel) {
        right.line("x-axis = (%lf,%lf), parameter = %c, range = %lf", a.min_x, a.max_x(),
                   parameter_letter(p1), a.x_range);
        right.line("y-axis = (%lf,%lf), parameter = %c, range = %lf", a.min_y, a.max_y(),
                   parameter_letter(p2), a.y_range);
    } else {
        right.line("x-axis = (%lf,%lf), x-range = %lf", a.min_x, a.max_x(), a.x_range);
        right.line("y-axis = (%lf,%lf), y-range = %lf", a.min_y, a.max_y(), a.y_range);
    }
    if (!same_part(c, a))
        right.line("critical axes = (%lf, %lf) x (%lf, %lf)", c.min_x, c.min_y, c.x_range,
                   c.y_range);
    if (!same_part(o, a))
        right.line("orbit axes = (%lf, %lf) x (%lf, %lf)", o.min_x, o.min_y, o.x_range, o.y_range);
    right.line("numcolors=%d STARTCOLOR=%d MINCOLINDEX=%d histogram=%d sea=%lf sky=%lf", numcolors,
               STARTCOLOR, MINCOLINDEX, histogram, sea_level, sky_level);
    right.line("find = %d, portrait = %d, attractors = %d, critical = %d", find, portrait,
               attractors, critical);
    if (vexel)
        right.line("vexel = %d, mandel = %d, initial (x,y) = (%lf,%lf)", vexel, mandel, start.x,
                   start.y);
    else if (histogram)
        right.line("mandel=%d intersections=%d numattrs=%d minhist=%d maxhist=%d", mandel,
                   found_arc, numattrs, minhist, maxhist);
    else
        right.line("mandel = %d, intersections = %d, numattrs = %d", mandel, found_arc, numattrs);
}

} // namespace

void Show_Info()
{
    if (!info.up)
        return;
    XClearWindow(dpy, info.id);
    const font_size letter = measure(Data_GC[1]);
    const int spacing = letter.height + 7;
    print(info.id, Data_GC[1], 175, 20, "Iterating the %s Map ", map->name);
    column definition = {info.id, 40, 20 + spacing, spacing};
    for (const char* line : map->definition)
        definition.line("%s", line);
    column left = {info.id, 0, definition.y + spacing, spacing};
    show_parameters(left);
    column right = {info.id, 23 * letter.width + 50, 5 * spacing, spacing};
    show_settings(right);
}

static const char* const help_lines[] = {
    "During run-time, interactive control can be exerted via : ",
    "\tLeft mouse button rubber-bands a zoom box",
    "\tMiddle mouse button toggles trajectory display ",
    "\tRight mouse button displays a particular trajectory",
    "\t< halves the 'dwell', > doubles the 'dwell'",
    "\t[ halves the 'settle', ] doubles the 'settle'",
    "\t{ halves the 'delta', } doubles the 'delta'",
    "\t- halves the 'cdelt', + doubles the 'cdelt'",
    "\ta toggles display of attractors rather than orbits",
    "\tc clears the orbit/attractor display window",
    "\tC toggles the critical curve window display",
    "\tD flushes the drawing buffer",
    "\te or E recalculates color indices",
    "\tf toggles looking for periodicity",
    "\tF saves periods to a file",
    "\tG redraws the critical curves",
    "\tg iterates the selected critical arc",
    "\th or H or ? displays this message",
    "\ti or I toggles display of the information window",
    "\tM decrements, m increments the map index used",
    "\tP toggles the trajectory display",
    "\tp toggles the basins of attraction display",
    "\tr redraws without recalculating",
    "\tR redraws, recalculating with new dwell and settle",
    "\ts or S spins the colorwheel",
    "\tt switches to alternate critical arc",
    "\tu pops back up to the last zoom",
    "\tU pops back up to the first picture",
    "\tv or V displays the values of various settings",
    "\tw decrements, W increments the color wheel index",
    "\tx clears the basins of attraction window",
    "\tz clears the critical curve window",
    "\tq or Q exits",
    "",
    "Press 'h', 'H', or '?' to unmap the help window",
};

static int help_spacing()
{
    return measure(Data_GC[1]).height + 5;
}

int help_height()
{
    return 20 + int(std::size(help_lines)) * help_spacing();
}

void print_help()
{
    XClearWindow(dpy, help.id);
    column lines = {help.id, 10, 20, help_spacing()};
    for (const char* line : help_lines)
        lines.line("%s", line);
}
