// Computes the exponent of a pair of parameters, and its colour.
#pragma once

// Computes the next pixel. Returns 1 when the picture is finished.
int compvexel();

// Writes the files that the options request for a finished picture. Ends the program on failure.
void save_finished();

double exponent_of(double a, double b);
int color_of(double exponent);

// Returns an exponent that is drawn in this colour.
double exponent_in(int color);

// Draws the pixel with this number in the colour of the exponent. Draws nothing for NaN.
void plot(int pixel, double exponent);

// Fits the scale of the colours to the exponents in the picture.
void recalc();
