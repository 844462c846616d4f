#include "mouse.hpp"

#include "curves.hpp"
#include "drawing.hpp"
#include "engine.hpp"
#include "joined.hpp"
#include "rubber_band.hpp"
#include "scan.hpp"
#include "screens.hpp"
#include "texts.hpp"

#include <algorithm>
#include <vector>

static rubber_band band;

// There are two main windows, but only one is in use. The other still shows its old picture, but
// the program no longer knows which part of the plane that is.
static bool has_coordinates(const plot_window& window)
{
    return &window != &other_main();
}

void StartRubberBand(plot_window& window, const XButtonEvent& event)
{
    if (event.button == Button1 && has_coordinates(window))
        band.start(window.id, event.x, event.y);
}

void TrackRubberBand(plot_window& window, const XMotionEvent& event)
{
    band.track(window.id, event.x, event.y);
    if (!has_coordinates(window))
        return;
    // Every button shows the coordinates, but only the first one zooms.
    const area& a = *window.shown;
    const double x = a.x_range / a.width, y = a.y_range / a.height; // the size of a pixel
    print(window.id, Data_GC[1], 0, measure(Data_GC[1]).ascent, " (%s,%s) ",
          as_text(event.x * x + a.min_x, x).c_str(),
          as_text((a.height - event.y) * y + a.min_y, y).c_str());
}

void EndRubberBand(plot_window& window, const XButtonEvent& event)
{
    if (band.dragged && event.button != Button1)
        return;
    if (!band.end(window.id)) {
        expose_all(window); // removes the coordinates, and shows new points
        return;
    }
    area& a = *window.shown;
    a.min_x += a.x_range * band.x0 / a.width;
    a.min_y += a.y_range * (a.height - band.y1) / a.height;
    a.x_range *= double(band.x1 - band.x0) / a.width;
    a.y_range *= double(band.y1 - band.y0) / a.height;
    show_other_part(window);
}

void show_other_part(plot_window& window)
{
    if (window.shown == &main_area) {
        newframe();
    } else {
        Clear(window);
        if (&window == &crijec && critical)
            draw_orbits(crijec, critical_curve);
        if (&window == &trajec && histogram)
            HistoMem(); // the counts are those of the old part
    }
    Show_Info();
}

// ---- The colour curve. Its window is 256 pixels wide and high.

static int segments; // the break point that the mouse moves (1 or 2), or 0
static int at_x, at_y;

static bool inside()
{
    return at_x > 0 && at_x < 256 && at_y > 0 && at_y < 256;
}

static break_points moved()
{
    break_points result = curve;
    (segments == 2 ? result.C : result.A) = at_x / 256.0;
    (segments == 2 ? result.D : result.B) = at_y / 256.0;
    return result;
}

// The mouse moves only the left half of a symmetric curve. The right half is computed from it.
static bool is_mirrored(int x)
{
    return histex == -2 && x >= 128;
}

static void draw_moved()
{
    if (inside())
        drawmap(moved());
}

static void drawhis()
{
    if (!histogram || maxhist <= minhist)
        return;
    int counts[color_slots] = {};
    const int* end = histarray.get() + size_t(orbit_area.width) * size_t(orbit_area.height);
    for (const int* count = histarray.get(); count < end; ++count)
        if (*count)
            ++counts[hit_color(*count)];
    int largest = *std::max_element(counts, counts + color_slots), smallest = largest;
    for (int count : counts)
        if (count)
            smallest = std::min(smallest, count);
    for (int color = 0; color < color_slots; ++color)
        if (counts[color]) {
            long height = largest == smallest
                              ? 256
                              : (counts[color] - smallest) * 256L / (largest - smallest);
            fill(pixcol, color, color, int(256 - height), 1, int(height));
        }
}

void StartSegments(const XButtonEvent& event)
{
    static bool histogram_shown = false;
    segments = 0;
    if (event.button == Button1 && !is_mirrored(event.x)) {
        drawmap(curve);
        segments = histex == 0 && event.x > (curve.A + curve.C) * 128 ? 2 : 1;
        at_x = event.x;
        at_y = 256 - event.y;
        draw_moved();
    } else if (event.button == Button2) {
        drawmap(curve);
        curve.A = curve.B = 0.5;
        drawmap(curve);
    } else if (event.button == Button3) {
        fill(pixcol, 0, 0, 0, 256, 256);
        histogram_shown = !histogram_shown;
        if (histogram_shown)
            drawhis();
        drawmap(curve);
    }
}

void TrackSegments(const XMotionEvent& event)
{
    if (!segments || is_mirrored(event.x))
        return;
    draw_moved();
    at_x = event.x;
    at_y = 256 - event.y;
    draw_moved();
}

void EndSegments()
{
    if (!segments)
        return;
    if (inside()) {
        curve = moved();
        Redraw_Hist();
    } else {
        drawmap(curve);
    }
    segments = 0;
}
