// Critical curves: the points where the map folds the plane.
// Pre-images: the points whose orbits hit a target, such as the diagonal.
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

// Adds the current point of the main picture to critical_curve.
void add_critical();

// Tests whether (X, Y), step n of the current point's orbit, hits a target such as the diagonal. If
// it does, marks the current point. Returns the state for the next step, or 0 if
// no more steps of this orbit need a test. The first step's state is 1.
int preiterate(int state, int n, double X, double Y);

// Selects the arc between the current point and its image (X, Y), both on the critical curve.
void set_arc(double X, double Y);
void find_last_arc();
void switch_arcs();

// Shows the points. Each later call shows them one step further along their orbits.
void draw_images(critical_points& points, int color);
int next_image_color();

struct plot_window;
// Draws the orbit of each point. After this, draw_images() starts again with the points themselves.
void draw_orbits(plot_window& window, critical_points& points);
