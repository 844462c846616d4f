// Critical curves, arcs of them, and pre-images.

#include "curves.hpp"

#include "drawing.hpp"
#include "engine.hpp"
#include "scan.hpp"
#include "screens.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>

void forget_curves()
{
    critical_curve = critical_arc = {};
    found_arc = 0;
}

void add_critical()
{
    if (critical_curve.found.size() < size_t(curve_area.width) * size_t(curve_area.height))
        critical_curve.add({x, y});
}

// ---- Pre-images

int preiterate(int state, int n, double X, double Y)
{
    auto folds = [&] { return std::fabs(deriv({X, Y}).x) < cdelt; };
    auto on_diagonal = [&] { return std::fabs(X - Y) < cdelt; };
    auto at_origin = [&](double near) { return std::fabs(X) < near && std::fabs(Y) < near; };
    auto first_hit = [&](bool hit, const band& colors) {
        if (hit)
            draw_precrit(x, y, colors.color(n));
        return hit ? 0 : 1;
    };
    auto second_hit = [&](bool first, bool second) {
        if (first)
            draw_precrit(x, y, wheel_band.color(n));
        if (second) {
            FlushBuffer(pixpre); // otherwise earlier hits could be drawn over this one
            draw_precrit(x, y, low_band.color(n));
        }
        return second ? 0 : first ? 2 : 1;
    };
    switch (precrit) {
    case 1:
        return first_hit(folds(), low_band);
    case 2:
        return first_hit(on_diagonal(), low_band);
    case 4:
        return first_hit(at_origin(cdelt), wheel_band);
    case 5:
        return second_hit(state < 2 && on_diagonal(), at_origin(cdelt));
    case 6:
        return second_hit(state < 2 && folds(), at_origin(delta));
    }
    return 1;
}

// ---- Arcs

// If the map moves a critical point P to another critical point Q, there is an arc from P to Q. It
// consists of all critical points that were found in the rectangle with the opposite corners P and
// Q.

static point A0, A1; // the ends of the selected arc
static point B0, B1; // the ends of the other arc, which switch_arcs() selects

static bool find_arcs(point from, point to)
{
    static point low = {0, 0}, high = {0, 0};
    if (!found_arc) {
        std::fprintf(stderr, "No intersections detected\n");
        return false;
    }
    // If both ends have the same x, the previous range of x is used. The same is true for y.
    if (from.x != to.x)
        std::tie(low.x, high.x) = std::minmax(from.x, to.x);
    if (from.y != to.y)
        std::tie(low.y, high.y) = std::minmax(from.y, to.y);
    if (from.x == to.x && from.y == to.y) {
        std::fprintf(stderr, "Found a fixed point at (%lf, %lf)\n", from.x, from.y);
        return false;
    }
    critical_arc = {};
    for (point found : critical_curve.found)
        if (found.x >= low.x && found.x <= high.x && found.y >= low.y && found.y <= high.y) {
            draw_critical(crijec, found.x, found.y, 1);
            critical_arc.add(found);
        }
    return true;
}

void set_arc(double X, double Y)
{
    draw_critical(crijec, X, Y, 1);
    draw_critical(crijec, x, y, 1);
    A0 = {x, y};
    A1 = {X, Y};
    bool first = !found_arc;
    if (first) {
        B0 = A0;
        B1 = A1;
        found_arc = 1;
    }
    bool found = find_arcs(A0, A1);
    found_arc += int(found) - int(first);
    if (found)
        Show_Info();
}

void find_last_arc()
{
    if (found_arc && critical)
        find_arcs(A0, A1);
}

void switch_arcs()
{
    if (found_arc >= 2) {
        find_arcs(B0, B1);
        std::swap(A0, B0);
        std::swap(A1, B1);
    } else if (found_arc == 1) {
        std::fprintf(stderr, "Only one intersection found\n");
        find_arcs(A0, A1);
    } else {
        std::fprintf(stderr, "%d intersections detected\n", found_arc);
    }
}

// ---- Commands

void draw_images(critical_points& points, int color)
{
    Clear(crijec);
    for (point& moved : points.images) {
        buffer_critical(crijec, moved.x, moved.y, color);
        moved = image(moved);
    }
    FlushBuffer(pixcri);
}

int next_image_color()
{
    static int color = 0;
    if (++color >= numcolors)
        color = STARTCOLOR;
    return color;
}

void draw_orbits(plot_window& window, critical_points& points)
{
    for (point moved : points.found) {
        int color = 1;
        for (int i = 0; i < settle + dwell; ++i) {
            buffer_critical(window, moved.x, moved.y, color);
            moved = image(moved);
            if (++color >= STARTCOLOR)
                color = 1;
        }
    }
    FlushBuffer(*window.pixmap);
    points.images = points.found;
}
