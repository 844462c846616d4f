// Draws points of the plane, and the histogram of orbits with its colours.

#include "drawing.hpp"

#include "engine.hpp"
#include "numbers.hpp"
#include "scan.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

static int pixel(double value, double min, double range, int size)
{
    return value > min ? pixel_at(value, min, range, size) : -1;
}

static void draw_point(Window window, const picture& to, int color, int column, int row)
{
    draw(window, to, color,
         [&](Drawable drawable, GC gc) { XDrawPoint(dpy, drawable, gc, column, row); });
}

// ---- Points of orbits

static int hcolor; // the colour of the last point

struct cell {
    int column, row;
    bool operator==(const cell&) const = default;
};
static std::vector<cell> hits; // to be drawn, because their counts have changed
static bool limits_changed;

static int& hit_count(cell c)
{
    return histarray[size_t(c.column) * size_t(orbit_area.height) + size_t(c.row)];
}

static void count_hit(cell hit)
{
    int count = ++hit_count(hit);
    if (count > maxhist || count < minhist) {
        maxhist = std::max(maxhist, count);
        minhist = std::min(minhist, count);
        limits_changed = true;
    }
    if (!inlevel(count))
        return;
    if (orbit_in_basin || orbit_in_crit || orbit_in_precrit)
        hcolor = hit_color(count);
    if (hits.empty() || hits.back() != hit)
        hits.push_back(hit);
}

static void buffer_cell(cell c, int color)
{
    BufferPoint(pixtra, color, xmargin + c.column, orbit_area.height - c.row + ymargin);
}

static void plot_cell(int column, int row, int color)
{
    if (column < 0 || row < 0)
        return;
    if (histogram) {
        count_hit({column, row});
        return;
    }
    // An orbit that settles on one point hits it again and again. Skip the repetitions.
    static cell previous;
    static int previous_color = -1;
    if (pixtra.counts[color] && previous == cell{column, row} && previous_color == color)
        return;
    previous = {column, row};
    previous_color = color;
    buffer_cell(previous, color);
}

// Draws a point of an orbit into another window too.
static void draw_echo(plot_window& window, double x, double y)
{
    const area& a = *window.shown;
    int column = pixel(x, a.min_x, a.x_range, a.width);
    int row = pixel(y, a.min_y, a.y_range, a.height);
    if (column >= 0 && row >= 0)
        draw_point(window.id, *window.pixmap, hcolor, column, a.height - row);
}

void draw_portrait(double px, double py, int color)
{
    const area &a = main_area, &o = orbit_area;
    if (vexel && orbits_1d) {
        int column = pixel(params[size_t(p1)], a.min_x, a.x_range, o.width);
        if (orbits_1d < 3)
            plot_cell(column, pixel(px, o.min_x, o.x_range, o.height), color);
        if (orbits_1d >= 2)
            plot_cell(column, pixel(py, o.min_y, o.y_range, o.height), color);
        return;
    }
    if (orbits_1d % 2) {
        int row = pixel(px, o.min_x, o.x_range, o.height);
        if (row || histogram)
            plot_cell(pixel(x, a.min_x, a.x_range, o.width), row, color);
        return;
    }
    int column = pixel(px, o.min_x, o.x_range, o.width);
    int row = pixel(py, o.min_y, o.y_range, o.height);
    if (column < 0 || row < 0)
        return;
    plot_cell(column, row, color);
    if (!histogram)
        hcolor = color;
    if (orbit_in_basin)
        draw_echo(canvas, px, py);
    if (orbit_in_precrit)
        draw_echo(prejec, px, py);
    if (orbit_in_crit)
        draw_echo(crijec, px, py);
}

void show_orbit(int color)
{
    if (!histogram) {
        FlushBuffer(pixtra, color, color + 1);
        return;
    }
    for (cell hit : hits)
        buffer_cell(hit, hit_color(hit_count(hit)));
    hits.clear();
    FlushBuffer(pixtra);
    if (limits_changed && updt)
        updtbar();
    limits_changed = false;
}

void draw_precrit(double px, double py, int color)
{
    const area& a = main_area;
    int column = pixel(px, a.min_x, a.x_range, a.width);
    int row = pixel(py, a.min_y, a.y_range, a.height);
    if (column >= 0 && row >= 0)
        BufferPoint(pixpre, orbit_in_precrit ? 1 : color, column, a.height - row - 1);
}

static int critical_color(int color)
{
    return orbit_in_crit ? 1 : color;
}

void buffer_critical(plot_window& window, double px, double py, int color)
{
    const area& a = *window.shown;
    int column = pixel(px, a.min_x, a.x_range, a.width);
    int row = pixel(py, a.min_y, a.y_range, a.height);
    if (column >= 0 && row >= 0)
        BufferPoint(*window.pixmap, critical_color(color), column, a.height - row - 1);
}

void draw_critical(plot_window& window, double px, double py, int color)
{
    buffer_critical(window, px, py, color);
    FlushBuffer(*window.pixmap, critical_color(color), critical_color(color) + 1);
}

void Draw_Diagonal(plot_window& window)
{
    const area& a = *window.shown;
    std::vector<XPoint> line;
    for (int i = 0; i < a.width; ++i) {
        int row = pixel(double(i) / a.width * a.x_range + a.min_x, a.min_y, a.y_range, a.height);
        if (row >= 0)
            line.push_back({short(i), short(a.height - row)});
    }
    XDrawPoints(dpy, window.id, RubberGC, line.data(), int(line.size()), CoordModeOrigin);
    window.diagonal = !window.diagonal;
}

void Draw_Axes(plot_window& window)
{
    const area& a = *window.shown;
    int column = pixel(0, a.min_x, a.x_range, a.width),
        row = pixel(0, a.min_y, a.y_range, a.height);
    int left = xmargin, top = ymargin, right = left + a.width, bottom = top + a.height;
    if (row >= 0)
        XDrawLine(dpy, window.id, RubberGC, left, bottom - row, right, bottom - row);
    if (column >= 0)
        XDrawLine(dpy, window.id, RubberGC, left + column, top, left + column, bottom);
    window.axes = !window.axes;
}

// ---- The histogram

int get_hist_index(double f)
{
    if (f < sea_level || f > sky_level)
        return 0;
    const double n = numcolors - start_color - 1;
    const auto [a, b, c, d] = curve;
    double height = 0;
    switch (histex) {
    case 0: // through (0, 0), (a, b), (c, d) and (1, 1)
        height = f < a   ? n * b * f / a
                 : f < c ? ((d - b) * (f - a) / (c - a) + b) * n
                         : (1 - d) * n * (f - 1) / (1 - c) + n;
        break;
    case 1:
        height = f < a ? n * b * f / a : ((1 - b) / (1 - a) * (f - 1) + 1) * n;
        break;
    case 2:
        height = std::pow(n, 1 - f);
        break;
    case 3:
        height = (std::asin(2 * f - 1) / M_PI + 0.5) * n;
        break;
    case 4:
        height = f < 1 - a ? (1 - b) * n * f / (1 - a) : ((f - 1) * b / a + 1) * n;
        break;
    case -1:
        height = n - std::pow(n, 1 - f);
        break;
    case -2: // through (0, 0), (a, b), (1 - a, 1 - b) and (1, 1)
        height = f < a       ? n * b * f / a
                 : f < 1 - a ? (n - 2 * n * b) * (f - a) / (1 - 2 * a) + n * b
                             : n + n * b * (f - 1) / a;
        break;
    case -3:
        height = (1 - f) * n;
        break;
    default:
        height = f * n;
    }
    // Where the curve is vertical, height may be infinite or not a number.
    return std::clamp(truncated(height), 0, std::max(0, int(n))) + start_color;
}

double share_of_color(int color)
{
    constexpr int steps = 1000;
    double nearest = sea_level;
    int distance = INT_MAX;
    for (int i = 0; i <= steps && distance > 0; ++i) {
        const double share = sea_level + i * (sky_level - sea_level) / steps;
        const int away = std::abs(get_hist_index(share) - color);
        if (away < distance) {
            distance = away;
            nearest = share;
        }
    }
    return nearest;
}

static bool has_hits()
{
    return histogram && maxhist && minhist != INT_MAX;
}

int hit_color(int count)
{
    return get_hist_index(double(count - minhist) / std::max(1, maxhist - minhist));
}

bool inlevel(int count)
{
    if (!count || !has_hits())
        return count;
    double range = maxhist - minhist;
    return count >= int(std::max(1.0, range * sea_level + minhist - 1)) &&
           count <= int(range * sky_level + minhist + 1);
}

// Redraws the histogram's points. `color` returns a count's new colour, or -1 for no change.
template <class Color> static void repaint_hits(Color color)
{
    InitBuffer(pixtra);
    for (int column = 0; column < orbit_area.width; ++column)
        for (int row = 0; row < orbit_area.height; ++row) {
            int chosen = color(hit_count({column, row}));
            if (chosen >= 0)
                buffer_cell({column, row}, chosen);
        }
    FlushBuffer(pixtra);
}

static void find_limits()
{
    maxhist = 0;
    minhist = INT_MAX;
    const int* end = histarray.get() + size_t(orbit_area.width) * size_t(orbit_area.height);
    for (const int* count = histarray.get(); count < end; ++count)
        if (*count) {
            maxhist = std::max(maxhist, *count);
            minhist = std::min(minhist, *count);
        }
}

void Redraw_Hist()
{
    if (histogram)
        find_limits();
    if (has_hits())
        repaint_hits([](int count) { return count ? hit_color(count) : 0; });
    fillbar();
}

void rehist()
{
    if (has_hits())
        repaint_hits([](int count) { return count ? hit_color(count) : -1; });
}

void flood(double low, double high)
{
    if (!has_hits())
        return;
    // Because of rounding errors, a limit can be 4.999, not 5. So extend the range by 1 at each
    // end.
    const double range = double(maxhist) - minhist;
    const int first = int(minhist + range * low) - 1, last = int(minhist + range * high) + 1;
    repaint_hits([&](int count) {
        return count && first <= count && count <= last ? hit_color(count) : -1;
    });
    if (updt)
        updtbar();
}
