// The exponent of a pair of parameters, and its colour.
#pragma once

// Computes the next pixel. Returns 1 when the picture is finished.
int compvexel();

// Writes the files that the options want of a finished picture. If that fails, the program ends.
void save_finished();

double exponent_of(double a, double b);
int color_of(double exponent);

// An exponent of this colour.
double exponent_in(int color);

// Draws the pixel with this number in the colour of the exponent; none for what is no number.
void plot(int pixel, double exponent);

// Lets the colours cover the exponents that the picture has.
void recalc();
