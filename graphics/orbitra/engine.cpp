// Computes the main picture point by point: iterates, classifies and colours each orbit.

#include "engine.hpp"

#include "curves.hpp"
#include "drawing.hpp"
#include "exponents.hpp"
#include "numbers.hpp"
#include "scan.hpp"
#include "windows.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <optional>
#include <vector>

// ---- Memory

void setupmem()
{
    stored = allocate<stored_point>(main_area.width, main_area.height);
    perind = 0;
    if (!stored) {
        std::fprintf(stderr, "Error malloc'ing indices array.\nwidth=%d height=%d\n",
                     main_area.width, main_area.height);
        std::exit(255);
    }
    if (histogram)
        HistoMem();
    else
        FreeHist();
}

void HistoMem()
{
    FreeHist();
    histarray = allocate<int>(orbit_area.width, orbit_area.height);
    if (!histarray) {
        std::fprintf(stderr, "Error malloc'ing x histarray array.\ntrawidth=%d\n",
                     orbit_area.width);
        std::exit(255);
    }
}

void FreeHist()
{
    histarray.reset();
    maxhist = 0;
    minhist = INT_MAX;
}

// ---- One point

void set_bands()
{
    low_band = {STARTCOLOR, lowrange - 1};
    wheel_band = {MINCOLINDEX, numfreecols - 1};
    if (negative)
        std::swap(low_band, wheel_band);
}

static bool is_critical(point z)
{
    return std::fabs(deriv(z).x) < cdelt;
}

// Sets start to a critical point, if possible one whose image is critical too.
static void initial_critical()
{
    for (int i = 0; i < 250; ++i)
        for (int j = 0; j < 250; ++j) {
            point z = {double(i), double(j)};
            if (!is_critical(z))
                continue;
            start = z;
            if (is_critical(image(z)))
                return;
        }
}

static std::optional<point> last; // end of the last orbit that did not escape

static point initial_point()
{
    if (!vexel)
        return {x, y};
    params[size_t(p1)] = x;
    params[size_t(p2)] = y;
    if (!start_x_given && !start_y_given && !randinit && map->start)
        map->start(params, start);
    if (vexel == 3 && last)
        start = *last;
    if (vexel == 4)
        initial_critical();
    return start;
}

// Shows the finished orbit, and clears the hidden picture for the next orbit.
static void next_animation_frame()
{
    repaint(pixtra, xmargin, ymargin, orbit_area.width, orbit_area.height);
    fill_copies(pixtra, 0, xmargin, ymargin, orbit_area.width, orbit_area.height);
    trajec.axes = trajec.diagonal = false;
    if (axes)
        Draw_Axes(trajec);
}

// The attractors sorted by x, because each step of each orbit searches for a near one.
struct attractor_place {
    double x;
    int number;
    bool operator<(const attractor_place& other) const { return x < other.x; }
};
static std::vector<attractor_place> attractor_places;

namespace {

struct orbit {
    point z;
    int color = 0; // in the orbit window
    stored_point result = {};
    log_mean determinants = {}, traces = {};
    bool from_critical = false; // the orbit started on the critical curve
    int precrit_state = 1;
    int found_attractor = 0;
    double radius2 = 0;

    bool escapes()
    {
        if (!mandel)
            return false;
        radius2 = z.x * z.x + z.y * z.y;
        return radius2 > maxradius;
    }

    // Draws step n in the windows of the critical and pre-critical curves, if it belongs there.
    void test_step(int n)
    {
        if (from_critical && n < maxcrit) {
            draw_critical(crijec, z.x, z.y, low_band.color(n + 1));
            if (n == 0 && is_critical(z))
                set_arc(z.x, z.y);
        }
        if (precrit_state)
            precrit_state = preiterate(precrit_state, n, z.x, z.y);
    }

    void look_for_attractor(int n)
    {
        auto place = std::lower_bound(attractor_places.begin(), attractor_places.end(),
                                      attractor_place{z.x - delta, 0});
        const auto end =
            std::upper_bound(place, attractor_places.end(), attractor_place{z.x + delta, 0});
        if (place == end)
            return;
        const point next = image(z);
        auto near = [&](const attractor_place& at) {
            const attractor& known = attr_table[at.number];
            return std::fabs(z.x - known.at.x) < delta && std::fabs(z.y - known.at.y) < delta &&
                   std::fabs(next.x - known.image.x) < cdelt &&
                   std::fabs(next.y - known.image.y) < cdelt;
        };
        place = std::find_if(place, end, near);
        // A point that is near two attractors belongs to neither.
        if (place == end || std::find_if(place + 1, end, near) != end)
            return;
        found_attractor = place->number + 1;
        result.basin = found_attractor;
        result.period = n;
    }
};

} // namespace

static void add_attractor(point z)
{
    if (numattrs == max_attractors) {
        std::fprintf(stderr, "Warning: found more than %d attractors\n", max_attractors);
        return;
    }
    point next = image(z);
    // Leave out NaN: it can't be sorted, and a search for near attractors would never find it.
    if (!std::isnan(z.x)) {
        const attractor_place place = {z.x, numattrs};
        attractor_places.insert(
            std::upper_bound(attractor_places.begin(), attractor_places.end(), place), place);
    }
    attr_table[numattrs++] = {z, next};
    std::printf("Adding pair #%d ((%lf, %lf), (%lf, %lf))\n", numattrs, z.x, z.y, next.x, next.y);
}

// The colour of an initial point whose orbit did not escape.
static int color_of(orbit& o)
{
    int v = o.result.period;
    auto halves = [&](bool upper_half) {
        if (upper_half)
            return wheel_band.color(v);
        o.result.period = -v;
        return low_band.color(v);
    };
    auto reversed = [](const band& colors, int value) {
        return 2 * colors.begin + colors.size - 1 - colors.color(value);
    };
    switch (precrit) {
    case 3:
        return halves(o.z.x > o.z.y);
    case 7:
        return halves(o.z.x > 0);
    case 8:
        return halves(o.z.y > 0);
    case 9:
        return wheel_band.color(truncated(numfreecols * o.radius2 / maxradius));
    case 10: {
        double turn = (std::atan2(o.z.y, o.z.x) + M_PI) / (2 * M_PI);
        return wheel_band.color(truncated(turn * numfreecols)) - 1;
    }
    case 11:
        if (o.z.y > 0)
            return o.z.x > 0 ? wheel_band.color(v) : reversed(wheel_band, v);
        return o.z.x > 0 ? low_band.color(v) : reversed(low_band, v);
    }
    if (find && !o.found_attractor)
        return 0;
    if (o.result.basin && numattrs > 0) {
        int width = numfreecols / numattrs;
        return STARTCOLOR + (o.result.basin - 1) * width + (width ? v % width : 0);
    }
    return wheel_band.color(v);
}

double set_lyapunov(double a, double b)
{
    double d = b * b - 4 * a;
    return d < 0 ? a : (b + std::sqrt(d)) / 2;
}

static bool has_exponents()
{
    return vexel >= 2 && mandel < 2;
}

static void color_exponent(stored_point& result, double exponent)
{
    const band& colors = exponent > 0 ? low_band : wheel_band;
    result.period = truncated(std::fabs(exponent) * colors.size);
    result.index = colors.color(result.period);
    maxexp = std::max(maxexp, exponent);
    minexp = std::min(minexp, exponent);
}

static void store(stored_point result, bool plotted)
{
    result.column = short(raster.p);
    result.row = short(raster.q);
    result.index = std::clamp(result.index, 0, color_slots - 1);
    if (perind < main_area.width * main_area.height)
        stored[perind++] = result;
    if (plotted)
        BufferPoint(main_picture(), result.index, raster.p, main_area.height - 1 - raster.q);
}

static void escape(orbit& o, int n)
{
    o.result.index = mandel == 4 ? STARTCOLOR + (lowrange > 0 ? n % lowrange : 0) : n % 2;
    o.result.period = -n;
    o.result.basin = 0;
    store(o.result, true);
}

static int next_orbit_color()
{
    static int color = 0;
    if (vexel) {
        const area& a = main_area;
        double place =
            (params[size_t(p1)] - a.min_x) / a.x_range + (params[size_t(p2)] - a.min_y) / a.y_range;
        color = truncated(0.5 * place * wheel_band.size + wheel_band.begin);
    } else if (++color >= numcolors) {
        color = low_band.begin;
    }
    return std::clamp(color, 0, color_slots - 1);
}

// The last step for which test_step is called; -1: none.
static int tested_steps()
{
    return critical || precrit ? maxcrit : -1;
}

// Runs the first steps, which do not count for the classification. Returns false if the orbit
// escapes.
static bool settle_down(orbit& o)
{
    const int tested = tested_steps();
    for (int i = 0; i < settle; ++i) {
        o.z = image(o.z);
        if (i <= tested)
            o.test_step(i);
        if (o.escapes()) {
            escape(o, i);
            return false;
        }
    }
    return true;
}

static bool is_drawn(const orbit& o, bool attracted)
{
    if (attractors)
        return attracted;
    return o.z.x < o.z.y ? upper : o.z.x > o.z.y ? lower : true;
}

// Runs the steps that are drawn and classified. Returns false if the orbit escapes.
static bool follow(orbit& o)
{
    const int tested = tested_steps();
    const bool exponents = has_exponents();
    for (int n = settle; n < settle + dwell; ++n) {
        o.z = image(o.z);
        if (o.escapes()) {
            if (portrait)
                draw_portrait(o.z.x, o.z.y, o.color);
            escape(o, n);
            return false;
        }
        if (n <= tested)
            o.test_step(n);
        if (exponents) {
            point jacobian = deriv(o.z);
            o.determinants.add(std::fabs(jacobian.x));
            o.traces.add(std::fabs(jacobian.y));
        }
        const bool attracted = o.found_attractor;
        if (find && !attracted)
            o.look_for_attractor(n);
        if (portrait && is_drawn(o, attracted))
            draw_portrait(o.z.x, o.z.y, o.color);
        if (o.found_attractor && !attractors && !vexel)
            break;
    }
    return true;
}

// Colours a point whose orbit did not escape.
static void classify(orbit& o)
{
    if (!vexel) {
        o.result.index = color_of(o);
        if (find && !o.found_attractor && !(precrit == 3 && o.z.x == o.z.y))
            add_attractor(o.z);
    } else if (has_exponents()) {
        color_exponent(o.result,
                       set_lyapunov(o.determinants.in_bits(dwell), o.traces.in_bits(dwell)));
    } else if (mandel == 3) {
        o.result.period = o.found_attractor ? settle + dwell : 0;
        o.result.index = wheel_band.color(o.result.period);
    }
    if (vexel == 3)
        last = o.z;
    store(o.result, !vexel || (vexel >= 2 && mandel < 4));
}

int comporbitra()
{
    if (!run)
        return 1;
    orbit o = {initial_point()};
    if (animate)
        next_animation_frame();
    if (map == &Maps[rotor_map] && !(std::fabs(params[1]) >= 1))
        return 0;
    set_bands();
    if (critical && is_critical(o.z)) {
        draw_critical(crijec, o.z.x, o.z.y, low_band.begin);
        add_critical();
        o.from_critical = true;
    }
    if (!settle_down(o))
        return 0;
    if (portrait)
        o.color = next_orbit_color();
    if (follow(o))
        classify(o);
    if (portrait)
        show_orbit(o.color);
    return 0;
}
