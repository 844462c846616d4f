// Colours and fonts of an X display.
#pragma once

#include "x11/x_records.hpp"

// As XParseColor and XQueryColor, but without waiting for the server where the answer is known.
bool x_parse_color(Display* display, Colormap colormap, const char* name, XColor* color);
void x_query_color(Display* display, Colormap colormap, XColor* color);
// The nearest one that there is when the map of colours is full. False: none.
bool x_alloc_closest_color(Display* display, Colormap colormap, XColor* color);
// What x_alloc_closest_color has given is freed by this alone.
void x_free_colors(Display* display, Colormap colormap, unsigned long* pixels, int count);
void x_color_set_methods();

void intern_xlfd_property_atoms(device* d); // when a display is opened
