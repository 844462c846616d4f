#include "drawing.hpp"
#include "engine.hpp"
#include "stored_picture.hpp"
#include "texts.hpp"

#include <algorithm>
#include <string>
#include <utility>

namespace {

// Where the bar is: in the left `width` pixels of the window, and `height` pixels upwards from
// `bottom`.
struct strip {
    plot_window& window;
    int width, height, bottom;
};

strip place()
{
    if (showbar == 1)
        return {hisbar, pixbar.width, pixbar.height, pixbar.height};
    int height = orbit_area.height / 2;
    return {trajec, 50, height, cornerbar ? orbit_area.height : height};
}

} // namespace

static void draw_bands()
{
    if (showbar == 1) { // the user can change the width of the bar's window
        XWindowAttributes now;
        XGetWindowAttributes(dpy, hisbar.id, &now);
        if (now.width != pixbar.width)
            pixbar.create(now.width, pixbar.height);
    }
    auto [window, width, height, bottom] = place();
    if (nonleg) {
        for (int i = 0; i < height; ++i)
            fill(*window.pixmap, get_hist_index(double(i) / height), 0, bottom - i - 1, width, 1);
    } else if (numfreecols > 0) {
        int band = height / numfreecols + 1;
        for (int color = MINCOLINDEX; color < numcolors; ++color)
            fill(*window.pixmap, color, 0,
                 bottom - (color - MINCOLINDEX) * height / numfreecols - band, width, band);
    }
}

void fillbar()
{
    if (!showbar)
        return;
    draw_bands();
    if (updt)
        updtbar();
}

void updtbar()
{
    if (!showbar)
        return;
    const bool hits = portrait && histogram;
    const long max = hits ? maxhist : maxperiod;
    const long min = std::min<long>(max, hits ? minhist : minperiod);
    auto [window, width, height, bottom] = place();
    const double low = sea_level, high = sky_level;
    auto level = [&](double place) {
        if (hits && !nonleg) // all stripes have the same height
            return share_of_color(MINCOLINDEX + int(place * numfreecols));
        return low + place * (high - low);
    };
    const struct {
        int y;
        double level;
    } labels[] = {
        {bottom - 1, low},
        {bottom - height + 10, high},
        {bottom - 3 * height / 4, level(0.75)},
        {bottom - height / 4, level(0.25)},
        {bottom - height / 2, level(0.5)},
    };
    static size_t sizes[std::size(labels)]; // of the texts that are shown
    std::string texts[std::size(labels)];
    bool shorter = false;
    for (size_t i = 0; i < std::size(labels); ++i) {
        texts[i] = std::to_string(min + long(double(max - min) * labels[i].level));
        shorter |= texts[i].size() < std::exchange(sizes[i], texts[i].size());
    }
    if (shorter) // otherwise the last digits of the old texts would stay
        draw_bands();
    for (size_t i = 0; i < std::size(labels); ++i)
        draw(*window.pixmap, 1, [&](Drawable drawable, GC gc) {
            print(drawable, gc, 0, labels[i].y, "%s", texts[i].c_str());
        });
}

void drawmap(const break_points& shown)
{
    const short xa = short(256 * shown.A), ya = short(256 * shown.B);
    const short xc = short(256 * shown.C), yc = short(256 * shown.D);
    auto line = [](std::initializer_list<XPoint> points) {
        std::vector<XPoint> corners(points);
        for (XPoint& corner : corners)
            corner.y = short(256 - corner.y);
        XDrawLines(dpy, colwin.id, RubberGC, corners.data(), int(corners.size()), CoordModeOrigin);
    };
    if (histex == 0) {
        line({{0, 0}, {xa, ya}, {xc, yc}, {256, 256}});
    } else if (histex == 1) {
        line({{0, 0}, {xa, ya}, {256, 256}});
    } else if (histex == -2) {
        line({{0, 0}, {xa, ya}, {short(256 - xa), short(256 - ya)}, {256, 256}});
    } else {
        std::vector<XPoint> curve_points;
        for (int i = 0; i < 256; ++i) {
            int height = get_hist_index(i / 256.0) * 256 / std::max(1, numcolors);
            curve_points.push_back({short(i), short(256 - height)});
        }
        XDrawPoints(dpy, colwin.id, RubberGC, curve_points.data(), int(curve_points.size()),
                    CoordModeOrigin);
    }
}
