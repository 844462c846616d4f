// Lyapunov exponents of maps whose parameter alternates between a and b.

#include "compute.hpp"

#include "exponents.hpp"
#include "files.hpp"
#include "frames.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <utility>

constexpr double PI = 3.141592653589793;

constinit const map_entry Maps[map_count] = {
    {"logistic", [](double x, double r) { return r * x * (1 - x); },
     [](double x, double r) { return r - 2 * r * x; }, 2, 4},
    {"circle", [](double x, double r) { return r * std::sin(PI * x); },
     [](double x, double r) { return r * PI * std::cos(PI * x); }, 0, 1},
    {"leftlog", [](double x, double r) { return r * x * (1 - x) * (1 - x); },
     [](double x, double r) { return r * (1 - 4 * x + 3 * x * x); }, 0, 6.75},
    {"rightlog", [](double x, double r) { return r * x * x * (1 - x); },
     [](double x, double r) { return r * (2 * x - 3 * x * x); }, 0, 6.75},
    {"doublelog", [](double x, double r) { return r * x * x * (1 - x) * (1 - x); },
     [](double x, double r) { return r * (2 * x - 6 * x * x + 4 * x * x * x); }, 0, 16},
};

void randomize_pattern()
{
    for (int& entry : pattern)
        entry = drand48() > prob ? 0 : 1;
}

// `known` is the number of the map, or -1 if the maps of map_sequence alternate. It is a template
// argument so that the compiler can inline the map.
template <int known> static double exponent_with(double a, double b)
{
    const double parameters[2] = {a, b};
    double x = start_x;
    int i = 0, t = 0;
    auto map = [&]() -> const map_entry& { return Maps[known < 0 ? map_sequence[t] : known]; };
    auto step = [&] {
        if (++i >= pattern_length) {
            i = 0;
            if (Rflag)
                randomize_pattern();
        }
        if (known < 0 && ++t >= map_sequence_length)
            t = 0;
    };
    for (int n = 0; n < settle; ++n) {
        x = map().map(x, parameters[pattern[i]]);
        step();
    }
    log_mean factors;
    double sum = 0;
    for (int n = 0; n < dwell; ++n) {
        const double r = parameters[pattern[i]];
        x = map().map(x, r);
        const double factor = std::fabs(map().deriv(x, r));
        if (useprod)
            factors.add(factor);
        else
            sum += std::log(factor);
        step();
    }
    return useprod ? factors.in_bits(dwell) : sum / M_LN2 / dwell;
}

template <int... maps> static constexpr auto with_each(std::integer_sequence<int, maps...>)
{
    return std::array{exponent_with<maps>...};
}

double exponent_of(double a, double b)
{
    constexpr auto known = with_each(std::make_integer_sequence<int, map_count>());
    return (has_map_sequence ? exponent_with<-1> : known[map_sequence[0]])(a, b);
}

int color_of(double exponent)
{
    const double v = negative ? exponent : -exponent;
    if (displayplanes == 1)
        return v > 0 ? 0 : 1;
    const int first = v > 0 ? startcolor : mincolindex, size = v > 0 ? lowrange : numfreecols;
    // Exponents beyond the scale start again at the first colour of the band.
    const double place = std::trunc(v * size / (v > 0 ? maxexp : minexp));
    const int offset = size > 0 && std::isfinite(place) ? int(std::fmod(place, size)) : 0;
    return std::clamp(first + offset, 0, numcolors - 1);
}

double exponent_in(int color)
{
    const bool low = color < mincolindex;
    const int first = low ? startcolor : mincolindex, size = low ? lowrange : numfreecols;
    const double v =
        (std::max(0, color - first) + 0.5) / std::max(1, size) * (low ? maxexp : minexp);
    return negative ? v : -v;
}

void plot(int pixel, double exponent)
{
    if (!std::isnan(exponent))
        BufferPoint(pixmap, color_of(exponent), pixel % width, pixel / width);
}

void save_finished()
{
    if ((savefile && !save_to_file()) || (storefile && !store_to_file())) {
        XCloseDisplay(dpy);
        std::exit(255);
    }
}

static int finish()
{
    run = 0;
    FlushBuffer(pixmap);
    save_finished();
    return 1;
}

int compvexel()
{
    if (!run)
        return 1;
    frame_slot& slot = frames[frame];
    const int pixel = slot.expind++;
    double exponent = exponent_of(shown.min_a + pixel % width * (shown.a_range / width),
                                  shown.min_b + pixel / width * (shown.b_range / height));
    if (std::isnan(exponent))
        exponent = 0;
    slot.exponents[size_t(pixel)] = exponent;
    plot(pixel, exponent);
    return complete() ? finish() : 0;
}

void recalc()
{
    maxexp = minexp = 0;
    const frame_slot& slot = frames[frame];
    for (int i = 0; i < slot.expind; ++i) {
        const double exponent = slot.exponents[size_t(i)];
        if (std::isfinite(exponent)) {
            minexp = std::min(minexp, exponent);
            maxexp = std::max(maxexp, exponent);
        }
    }
}
