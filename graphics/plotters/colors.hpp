// The colours for the plotted values, from a colour wheel or a file.
#pragma once

#include "cells.hpp"

#include <cstdio>
#include <string>

// The colour map has three parts: the display's own colours, a ramp of lightness, and the colour
// wheel. Some wheels also replace the ramp.
struct color_bands {
    int startcolor;  // first entry of the ramp
    int mincolindex; // first entry of the wheel
    int numcolors;   // size of the map
};

constexpr int first_wheel = -2, last_wheel = 16;

inline int _numdivs = 2; // how often wheel 10 repeats its hues

// hls has a hue in tenths of a degree (0: blue, 1200: green, 2400: red), and lightness and
// saturation in thousandths.
void hls2rgb(const int hls[3], int rgb[3]);
void set_hls(XColor& color, const int hls[3]);

// Sets the colours of the cells. Wheel 0 is the colour-map file. Wheel 14 has a hue for each of
// numbands attractors, or a single hue if numbands is 0.
void init_color(const color_bands& bands, int numwheels, const char* progname,
                const char* classname, int numbands);

// Writes the ramp and the colours of a wheel into colors, and leaves all other entries.
void fill_wheel(XColor* colors, const color_bands& bands, int numwheels, int numbands);

// A colour-map file has a line with red, green and blue from 0 to 255 for each colour.
void read_colors(FILE* file, XColor* colors, const color_bands& bands);
bool write_colors(const std::string& name, const XColor* colors, int count);
std::string mapfile(const char* progname, const char* classname);

// Writes the first count colours to the colour-map file.
void write_cmap(int count, const char* progname, const char* classname);
