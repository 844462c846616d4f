// Converts points of the plane to pixels, and hit counts to colours.
#pragma once

#include "windows.hpp"

// Collects one point of an orbit; show_orbit draws the collected points.
void draw_portrait(double x, double y, int color);
void show_orbit(int color);

void draw_precrit(double x, double y, int color);

// Draws a point of the critical curve or of its images, at the next FlushBuffer.
void buffer_critical(plot_window& window, double x, double y, int color);

// Like buffer_critical(), but draws the point at once.
void draw_critical(plot_window& window, double x, double y, int color);

// ---- The histogram of orbits

// Hit counts are scaled to shares: 0 is the smallest count, 1 the largest. The colour curve gives
// each share a colour. Shares below sea_level or above sky_level are black.
inline int histex = 0; // the kind of the curve
struct break_points {
    double A = 0.05, B = 0.85, C = 0.1, D = 0.95; // kind 0 bends at (A, B) and (C, D)
};
inline break_points curve;
inline double sea_level = 0, sky_level = 1;
inline int start_color; // the first colour of the histogram

int get_hist_index(double share);
double share_of_color(int color); // the smallest share with this colour, or with the nearest one
bool inlevel(int count);
int hit_color(int count);

void Redraw_Hist();
void rehist();

// Redraws the points of the histogram that a change of sea_level or sky_level affects. `low` is the
// smaller of the old and the new level, `high` the larger.
void flood(double low, double high);

// ---- The colour bar and the colour curve

inline int showbar = 0;   // 1: in its own window; 2: in the orbit window
inline int cornerbar = 1; // 0: in the upper half of the orbit window; 1: in the lower half
inline int nonleg = 0;    // 0: the bar's colours are equally high; 1: the curve sets their heights
inline int updt = 0;      // print values on the bar
inline int adjcol = 0;    // the window with the colour curve is shown

void fillbar();
void updtbar();
void drawmap(const break_points& shown);

// Whether orbits are also drawn in `canvas`, in `crijec` and in `prejec`.
inline int orbit_in_basin, orbit_in_crit, orbit_in_precrit;
