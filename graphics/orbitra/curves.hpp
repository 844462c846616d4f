// The critical curves, where the map folds the plane, and points whose orbits reach certain places.
#pragma once

#include "maps.hpp"

#include <vector>

struct critical_points {
    std::vector<point> found;
    std::vector<point> images; // like `found`, but draw_images replaces each point by its image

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

// Adds the current point of the main picture, which is on the critical curve.
void add_critical();

// Tests the point (X, Y) that the orbit of the current point reaches after n + 1 steps. Returns 0 if
// no more tests are needed, 2 if this point hit the first of two targets, else 1. `state` is the
// previous result, at first 1.
int preiterate(int state, int n, double X, double Y);

// Selects the arc between the current point and its image (X, Y), both on the critical curve.
void set_arc(double X, double Y);
void find_last_arc();
void switch_arcs();

// Each call shows the next images of the points.
void draw_images(critical_points& points, int color);
int next_image_color();

// Shows all orbits of the points.
struct plot_window;
void draw_orbits(plot_window& window, critical_points& points);
