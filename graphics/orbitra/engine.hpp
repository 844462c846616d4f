// Computes the main picture, and stores its points.
#pragma once

#include "memory.hpp"
#include "settings.hpp"

struct stored_point {
    int index; // the number of the colour
    // The step at which the orbit reached an attractor, or the negated step at which it escaped.
    // With some settings, classify() stores other values here.
    int period;
    int basin;         // 1 + the number of the attractor
    short column, row; // from the lower left corner
};

inline memory<stored_point> stored = {nullptr, std::free};
inline int perind; // how many points are stored

// How often orbits hit each point of their window, column by column.
inline memory<int> histarray = {nullptr, std::free};
inline int maxhist = 0, minhist = INT_MAX;

// Allocates `stored` and, for a histogram, `histarray` in the current sizes. Ends the program if
// there is no memory.
void setupmem();
void HistoMem();
void FreeHist();

// An attracting point and the next point of its orbit.
struct attractor {
    point at, image;
};

constexpr int max_attractors = 1024;
inline attractor attr_table[max_attractors];
inline int numattrs;

inline double maxexp, minexp; // range of the Lyapunov exponents in the picture; includes 0

// ---- Colours. The colour map has a narrow band and a wide one, the wheel.

struct band {
    int begin, size;

    // The colour for a value. Values beyond the last colour start again at the first one.
    int color(int value) const { return begin + (size ? std::abs(value % size) : 0); }
};

inline int numcolors, numfreecols, lowrange;
// Set by set_bands(): the narrow band and the wheel, each without its last colour. If `negative`
// is set, the two are swapped.
inline band low_band, wheel_band;
void set_bands();

inline point image(point z)
{
    return map->map(z.x, z.y, params);
}

// The determinant and the trace of the map's Jacobian matrix at z.
inline point deriv(point z)
{
    return numeric ? dnumeric(map->map, z.x, z.y, params) : map->deriv(z.x, z.y, params);
}

// Computes the next point and draws it. If `run` is 0, does nothing and returns 1.
int comporbitra();
double set_lyapunov(double a, double b);
