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

// Adds the current point of the main picture to critical_curve.
void add_critical();

// Tests (X, Y), which is step n of the current point's orbit. If it hits a target, such as the
// diagonal, marks the current point. Returns the state to pass with the next step:
// 0: no more steps need to be tested; 2: this step hit only the first of two targets; 1: otherwise.
int preiterate(int state, int n, double X, double Y);

// Selects the arc between the current point and its image (X, Y), both on the critical curve.
void set_arc(double X, double Y);
void find_last_arc();
void switch_arcs();

// Shows the points. Each later call shows them one step further along their orbits.
void draw_images(critical_points& points, int color);
int next_image_color();

struct plot_window;
// Draws the orbit of each point. Also resets draw_images(), so that its next call shows the
// points themselves.
void draw_orbits(plot_window& window, critical_points& points);
