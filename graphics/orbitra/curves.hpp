// The critical curves, where the map folds the plane, and points that come to certain places.
#pragma once

#include "maps.hpp"

#include <vector>

struct critical_points {
    std::vector<point> found;
    std::vector<point> images; // copies that draw_images moves along the orbits

    void add(point z)
    {
        found.push_back(z);
        images.push_back(z);
    }
};

// The points found on the critical curve, and a selected arc of it.
inline critical_points critical_curve, critical_arc;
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

// Each call shows the next images of the points.
void draw_images(critical_points& points, int color);
int next_image_color();

// Shows all orbits of the points.
struct plot_window;
void draw_orbits(plot_window& window, critical_points& points);
