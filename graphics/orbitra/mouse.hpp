// Zooming with the rubber band, and moving the colour curve.
#pragma once

#include "windows.hpp"

void StartRubberBand(plot_window& window, const XButtonEvent& event);
void TrackRubberBand(plot_window& window, const XMotionEvent& event);
void EndRubberBand(plot_window& window, const XButtonEvent& event);

void StartSegments(const XButtonEvent& event);
void TrackSegments(const XMotionEvent& event);
void EndSegments();

// WINDOW shows another part of the plane: it is emptied and, if it has the main picture, that
// starts anew.
void show_other_part(plot_window& window);
