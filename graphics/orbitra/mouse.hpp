// Zooming with the rubber band, and moving the colour curve.
#pragma once

#include "windows.hpp"

void StartRubberBand(plot_window& window, const XButtonEvent& event);
void TrackRubberBand(plot_window& window, const XMotionEvent& event);
void EndRubberBand(plot_window& window, const XButtonEvent& event);

void StartSegments(const XButtonEvent& event);
void TrackSegments(const XMotionEvent& event);
void EndSegments();

// Call this after changing the part of the plane that a window shows. Restarts the main picture, or
// clears the window and draws the orbits of the critical curve again, if it shows them.
void show_other_part(plot_window& window);
