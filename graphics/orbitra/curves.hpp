// The critical curves, where the map folds the plane, and points that come to certain places.
#pragma once

#include "maps.hpp"

#include <vector>

// The points found on the critical curve, and a selected arc of it; each with a copy that the
// commands move along the orbits.
inline std::vector<point> crit_pts, n_crit_pts, crit_arc, n_crit_arc;
inline int found_arc;

void forget_curves();

// The current point of the main picture lies on the critical curve.
void add_critical();

// Tests the point that the orbit of the current point reaches after N + 1 steps. Returns 0 when no
// more tests are needed, 2 when the first of two targets has just been hit, else 1.
int preiterate(int state, int n, double X, double Y);

// The current point and its image (X, Y) lie both on the critical curve: selects what is between.
void set_arc(double X, double Y);
void find_last_arc();
void switch_arcs();

// Each call shows the next images of the points; with a window, all their orbits.
void remap_crit();
void remap_arcs();
struct plot_window;
void Remap_crit(plot_window& window);
void Remap_arcs(plot_window& window);
