// Bounds and parameters for a map, and the built-in scenes.

#include "curves.hpp"
#include "engine.hpp"
#include "scan.hpp"
#include "settings.hpp"
#include "windows.hpp"

#include <cstdlib>
#include <optional>
#include <tuple>

void setparams(int m)
{
    const map_entry& entry = Maps[m];
    for (size_t k = 0; k < params.size(); ++k)
        if (!given[k])
            params[k] = entry.defparms[k];
    area& a = main_area;
    if (!xflag)
        a.min_x = vexel ? entry.pmins[size_t(p1)] : entry.plane.min_x;
    if (!yflag)
        a.min_y = vexel ? entry.pmins[size_t(p2)] : entry.plane.min_y;
    if (!wflag)
        a.x_range = vexel ? entry.pmaxs[size_t(p1)] - a.min_x : entry.plane.x_range;
    if (!hflag)
        a.y_range = vexel ? entry.pmaxs[size_t(p2)] - a.min_y : entry.plane.y_range;
    if (vexel) {
        params[size_t(p1)] = entry.pmins[size_t(p1)];
        params[size_t(p2)] = entry.pmins[size_t(p2)];
    }
    if (!start_x_given)
        start.x = entry.plane.start_x;
    if (!start_y_given)
        start.y = entry.plane.start_y;
}

void select_map(int m)
{
    mapindex = m;
    map = &Maps[m];
    reset_params();
}

void reset_params()
{
    if (mapindex >= 0)
        setparams(mapindex);
    // The orbits and the curves get the bounds of the main area unless the user gave others.
    // xflag is at least 2 if -x gave a value for the orbits, and at least 3 if also for the curves.
    int count = 2;
    for (area* other : {&orbit_area, &curve_area}) {
        if (xflag < count)
            other->min_x = main_area.min_x;
        if (yflag < count)
            other->min_y = main_area.min_y;
        if (wflag < count)
            other->x_range = main_area.x_range;
        if (hflag < count)
            other->y_range = main_area.y_range;
        ++count;
    }
    if (histarray)
        HistoMem(); // the counts are those of the old part of the plane, or of another map
    forget_curves();
    start_scan();
}

// ---- The built-in scenes

// The settings that Save_Parms saves and restores.
static auto parameter_set()
{
    return std::tie(params, given, main_area, orbit_area, curve_area, start, vexel, p1, p2, settle,
                    dwell, find, Qflag, portrait, orbits_1d, histogram, animate, clearflag,
                    critical, precrit, numwheels, savefile);
}

template <class... Kept> static std::tuple<Kept...> copy(const std::tuple<Kept&...>& set)
{
    return set;
}

void Save_Parms(bool save)
{
    static std::optional<decltype(copy(parameter_set()))> saved;
    if (save) {
        saved = copy(parameter_set());
        return;
    }
    parameter_set() = *saved;
    xflag = yflag = wflag = hflag = 0;
    reset_params();
    setupmem();
}

static int random_bit()
{
    return int(lrand48() & 1);
}

struct scene {
    int map = 8, p1 = 0, p2 = 1;
    area plane, orbits; // without the size in pixels, which depends on the screen
    void (*change)() = nullptr;
};

static const scene scenes[scene_count + 1] = {
    {.plane = {5.175781, 1.082031, 1.289063, 0.433594},
     .orbits = {-1.303307, -1.375339, 2.664537, 3.642277}},
    {.map = 9,
     .plane = {},
     .orbits = {0, 0, 1, 1},
     .change =
         [] {
             clearflag = 0;
             animate = 1;
             Qflag = int(lrand48() % 4);
             main_area.min_x = 0.2 + drand48() * 0.5;
             main_area.min_y = 0.2 + drand48() * 0.5;
             main_area.x_range = 1 - main_area.min_x;
             main_area.y_range = 1 - main_area.min_y;
         }},
    {.plane = {6, 2, 6, 1}, .orbits = {-1.617188, -1.597656, 3.328126, 5.478515}},
    {.map = 2,
     .p1 = 8,
     .p2 = 10,
     .plane = {0, 0, 1, 1},
     .orbits = {0, 0, 1, 1},
     .change = [] { Qflag = 3; }},
    {.p1 = 1,
     .p2 = 0,
     .plane = {0.465057, 6.621113, 2.390259, 6.869888},
     .orbits = {-1.556885, -2.969666, 3.155823, 8.365632}},
    {.map = 9,
     .plane = {0.660602, 0.638281, 0.064783, 0.01},
     .orbits = {0.491563, 0.044144, 0.548026, 0.825685},
     .change =
         [] {
             histogram = 1;
             animate = 0;
         }},
    {.plane = {114.988281, 37.742, 22.841563, 17.1875},
     .orbits = {-25.442434, -20.741033, 51.060763, 95.178377}},
    {.plane = {131, 36.65, 2, 0.22}, .orbits = {-25.44325, -20.741, 51.06325, 92.178}},
    {.map = 9,
     .plane = {0.779, 0.418, 0.2053, 0.01},
     .orbits = {0, 0, 1, 1},
     .change =
         [] {
             histogram = random_bit();
             orbits_1d = 2;
             animate = 0;
             if (clearflag)
                 main_area.y_range = 0.1523;
         }},
    {.map = 12,
     .plane = {0, 0, 1, 1},
     .orbits = {-10, -10, 21, 21},
     .change =
         [] {
             vexel = 0;
             histogram = 1;
             animate = 0;
             params[0] = drand48() / 10 - 0.3;
             params[1] = drand48() / 500 + 0.007;
             params[2] = drand48() / 5 - 0.3;
             given[0] = given[1] = given[2] = 1;
         }},
    // For scene numbers that are out of range
    {.plane = {5.8, 1.8, 20, 3}, .orbits = {-1.475, -1.509375, 2.984375, 4.25}},
};

void Change_Parms(int number)
{
    const scene& shown = scenes[number >= 0 && number < scene_count ? number : scene_count];
    settle = dwell = 128;
    animate = random_bit();
    clearflag = animate ? 0 : random_bit();
    vexel = portrait = 1;
    critical = find = precrit = orbits_1d = histogram = 0;
    savefile = 0; // the scenes are not saved
    Qflag = 0;
    p1 = shown.p1;
    p2 = shown.p2;
    bool wide = screen_width() >= 800;
    main_area = shown.plane;
    orbit_area = shown.orbits;
    main_area.width = orbit_area.width = orbit_area.height = wide ? 512 : 200;
    main_area.height = wide ? 8 : 2;
    xflag = yflag = wflag = hflag = 2;
    if (shown.change)
        shown.change();
    select_map(shown.map);
    mapindex = -1; // a later reset_params() must not load the map's defaults
    setupmem();
}
