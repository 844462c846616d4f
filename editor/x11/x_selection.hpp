// Selections: what this program offers others and gets from them.
#pragma once

#include "x11/x_records.hpp"

extern int x_selection_timeout; // seconds; 0: no limit

void x_init_selection_atoms(device* d); // when a display is opened
void x_move_selections(const frame* f); // to another frame, when this one goes

// Events that concern them.
void x_on_selection_request(XSelectionRequestEvent* event);
void x_on_selection_clear(XSelectionClearEvent* event);
void x_on_selection_notify(XSelectionEvent* event);
void x_on_property_notify(XPropertyEvent* event);
