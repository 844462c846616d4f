// The maps: functions that compute the next point of an orbit from the previous one.
#pragma once

#include <array>

// The parameters A to M without H, then a to m without h.
constexpr int parameter_count = 24;
using parameters = std::array<double, parameter_count>;

char parameter_letter(int index);

// A point of the plane. Functions that compute derivatives also return this type: x is then the
// determinant of the Jacobian matrix, and y its trace.
struct point {
    double x, y;
};

using map_function = point (*)(double x, double y, const parameters& params);

struct map_entry {
    const char* name;
    map_function map;
    map_function deriv; // returns the determinant and the trace of the Jacobian matrix
    const char* definition[2];
    int shown; // how many lines of parameters the information window shows
    parameters defparms;
    struct {
        double min_x, min_y, x_range, y_range, start_x, start_y;
    } plane;
    parameters pmins, pmaxs; // the limits of the picture if its axes are parameters
    // Computes the start point of orbits, if it depends on the parameters.
    void (*start)(const parameters& params, point& start) = nullptr;
};

constexpr int map_count = 25;
extern const map_entry Maps[map_count];

constexpr int rotor_map = 7, two_column_map = 24;

inline double delta = 0.001; // smaller distances count as 0; also the step for derivatives

// Adds or subtracts high - low until value is in the range.
double wrap(double value, double low, double high);

// The determinant and the trace of the map's Jacobian matrix, computed from differences.
point dnumeric(map_function map, double x, double y, const parameters& params);

double poly(double u, const parameters& params);
