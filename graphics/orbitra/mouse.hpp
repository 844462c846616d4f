// Zooming with the rubber band, and moving the colour curve.
#pragma once

#include "windows.hpp"

void StartRubberBand(plot_window& window, const XButtonEvent& event);
void TrackRubberBand(plot_window& window, const XMotionEvent& event);
void EndRubberBand(plot_window& window, const XButtonEvent& event);

void StartSegments(const XButtonEvent& event);
void TrackSegments(const XMotionEvent& event);
void EndSegments();

// Call this after changing the part of the plane that a window shows.
void show_other_part(plot_window& window);
