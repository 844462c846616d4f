// Selections: offers data to other programs, and gets data from them.
#pragma once

#include "x11/x_records.hpp"

extern int x_selection_timeout; // seconds; 0: no limit

void x_init_selections(device* d);      // call when a display is opened
void x_move_selections(const frame* f); // call when F is deleted, so that another frame offers them

void x_on_selection_request(XSelectionRequestEvent* event);
void x_on_selection_clear(XSelectionClearEvent* event);
void x_on_selection_notify(XSelectionEvent* event);
void x_on_property_notify(XPropertyEvent* event);
