// The information window and the help window.

#include "screens.hpp"

#include "curves.hpp"
#include "drawing.hpp"
#include "engine.hpp"
#include "joined.hpp"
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

std::string corner_and_size(const area& a)
{
    const double x = a.x_range / a.width, y = a.y_range / a.height; // the size of a pixel
    return joined("(", as_text(a.min_x, x), ", ", as_text(a.min_y, y), ") x (",
                  as_text(a.x_range, x), ", ", as_text(a.y_range, y), ")");
}

void show_parameters(column& left)
{
    if (map != &Maps[two_column_map]) {
        for (int k = 0; k < map->shown; ++k)
            left.line("   %c=%s", parameter_letter(k), as_text(params[size_t(k)]).c_str());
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
    const auto x = [&](double value) { return as_text(value, a.x_range / a.width); };
    const auto y = [&](double value) { return as_text(value, a.y_range / a.height); };
    char curves[64] = "";
    if (c.width != a.width || c.height != a.height)
        std::snprintf(curves, sizeof curves, ", cwidth=%d, cheight=%d", c.width, c.height);
    right.line("width = %d, height = %d, run = %d%s", a.width, a.height, run, curves);
    right.line("settle = %d, dwell = %d, maxcrit = %d", settle, dwell, maxcrit);
    right.line("delta = %6.5f, cdelta = %6.5f, radius = %d", delta, cdelt, maxradius);
    if (vexel) {
        right.line("x-axis = (%s,%s), parameter = %c, range = %s", x(a.min_x).c_str(),
                   x(a.max_x()).c_str(), parameter_letter(p1), x(a.x_range).c_str());
        right.line("y-axis = (%s,%s), parameter = %c, range = %s", y(a.min_y).c_str(),
                   y(a.max_y()).c_str(), parameter_letter(p2), y(a.y_range).c_str());
    } else {
        right.line("x-axis = (%s,%s), x-range = %s", x(a.min_x).c_str(), x(a.max_x()).c_str(),
                   x(a.x_range).c_str());
        right.line("y-axis = (%s,%s), y-range = %s", y(a.min_y).c_str(), y(a.max_y()).c_str(),
                   y(a.y_range).c_str());
    }
    if (!same_part(c, a))
        right.line("critical axes = %s", corner_and_size(c).c_str());
    if (!same_part(o, a))
        right.line("orbit axes = %s", corner_and_size(o).c_str());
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
    "\tDragging with another button shows the coordinates",
    "\t< halves the 'dwell', > doubles the 'dwell'",
    "\t[ halves the 'settle', ] doubles the 'settle'",
    "\t{ halves the 'delta', } doubles the 'delta'",
    "\t- halves the 'cdelt', + doubles the 'cdelt'",
    "\ta toggles display of attractors rather than orbits",
    "\tc clears the orbit/attractor display window",
    "\tC toggles the critical curve window display",
    "\tD flushes the drawing buffer",
    "\tE recalculates color indices",
    "\tf toggles looking for periodicity",
    "\tF saves the picture to a file",
    "\tT saves the trajectories there, in place of the picture,",
    "\t  V the critical curves, v the pre-critical ones",
    "\tG redraws the critical curves",
    "\tg iterates the selected critical arc",
    "\th or ? displays this message",
    "\tH toggles the histogram, and clears the trajectories",
    "\tI toggles display of the information window",
    "\tm increments the map index used",
    "\tp or P toggles the trajectory display",
    "\tB toggles both main windows, b the one without the picture",
    "\tr redraws without recalculating",
    "\tR redraws, recalculating with new dwell and settle",
    "\ts spins the colorwheel",
    "\tS stops the picture and displays the list of maps",
    "\tt switches to alternate critical arc",
    "\tu pops back up to the last zoom",
    "\tU pops back up to the first picture",
    "\tw decrements, W increments the color wheel index",
    "\tx clears the basins of attraction window",
    "\tz clears the critical curve window",
    "\tq or Q exits",
    "",
    "Press 'h' or '?' to unmap the help window",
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
