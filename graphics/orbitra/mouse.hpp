// Zooming with the rubber band, and moving the colour curve.
#pragma once

#include "windows.hpp"

void StartRubberBand(plot_window& window, const XButtonEvent& event);
void TrackRubberBand(plot_window& window, const XMotionEvent& event);
void EndRubberBand(plot_window& window, const XButtonEvent& event);

void StartSegments(const XButtonEvent& event);
void TrackSegments(const XMotionEvent& event);
void EndSegments();

// Call this after changing the part of the plane that a window shows. If that part is main_area,
// restarts the main picture. Otherwise, clears the window. If it shows the orbits of the
// critical curve, draws them again.
void show_other_part(plot_window& window);
