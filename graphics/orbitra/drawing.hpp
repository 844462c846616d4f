// Converts points of the plane to pixels, and hit counts to colours.
#pragma once

#include "windows.hpp"

// Collects one point of an orbit; show_orbit draws the collected points.
void draw_portrait(double x, double y, int color);
void show_orbit(int color);

void draw_precrit(double x, double y, int color);
// Draw a point of the critical curve or of its images: at the next FlushBuffer, or at once.
void buffer_critical(plot_window& window, double x, double y, int color);
void draw_critical(plot_window& window, double x, double y, int color);

// ---- The histogram of orbits

// The curve from the share of hits to the colour: its kind, its two break points, and the levels
// outside which nothing is shown.
inline int histex = 0;
struct break_points {
    double A = 0.05, B = 0.85, C = 0.1, D = 0.95; // (A, B) and (C, D)
};
inline break_points curve;
inline double sea_level = 0, sky_level = 1;
inline int start_color; // of the histogram

int get_hist_index(double share);
double share_of_color(int color); // the first share whose colour is nearest to this one
bool inlevel(int count);
int hit_color(int count);

void Redraw_Hist();
void rehist();

// Redraws the points between two levels, after the sea or the sky has moved.
void flood(double low, double high);

// ---- The colour bar and the colour curve

inline int showbar = 0;   // 1: in its own window; 2: in the orbit window
inline int cornerbar = 1; // 0: in the window's upper half
inline int nonleg = 0;    // the bar shows the curve, not each colour
inline int updt = 0;      // show values beside it
inline int adjcol = 0;    // the curve is shown

void fillbar();
void updtbar();
void drawmap(const break_points& shown);

inline int orbit_in_basin, orbit_in_crit, orbit_in_precrit; // orbits are drawn there too
