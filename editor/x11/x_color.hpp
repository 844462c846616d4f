// Colours and fonts of an X display.
#pragma once

#include "x11/x_records.hpp"

// Do the same as XParseColor and XQueryColor, but ask the server only if necessary.
bool x_parse_color(Display* display, Colormap colormap, const char* name, XColor* color);
void x_query_color(Display* display, Colormap colormap, XColor* color);
// Allocate COLOR, or the nearest available colour if the colormap is full. Return false if none is available.
bool x_alloc_closest_color(Display* display, Colormap colormap, XColor* color);
// Pixels from x_alloc_closest_color must be freed with this function.
void x_free_colors(Display* display, Colormap colormap, unsigned long* pixels, int count);
void x_color_set_methods();

void intern_xlfd_property_atoms(device* d); // call when a display is opened
