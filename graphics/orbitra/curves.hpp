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

// Marks the current point if its orbit hits a target, such as the diagonal. (X, Y) is step n of the
// orbit. Returns the state for the next step: 1 at first, 2 after the first of two targets was hit,
// 0 if no more steps need to be tested.
int preiterate(int state, int n, double X, double Y);

// Selects the arc between the current point and its image (X, Y), both on the critical curve.
void set_arc(double X, double Y);
void find_last_arc();
void switch_arcs();

// Shows the points. Each later call shows their next images.
void draw_images(critical_points& points, int color);
int next_image_color();

struct plot_window;
// Draws the orbit of each point. The next draw_images then starts again with the points themselves.
void draw_orbits(plot_window& window, critical_points& points);
