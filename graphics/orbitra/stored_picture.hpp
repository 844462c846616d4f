// Redraws or recolours the stored main picture.
#pragma once

#include <climits>

void replay();  // draws the picture in the stored colours
void restart(); // computes the picture again
void jumpwin(); // clears the windows, draws the picture, and continues it if it is unfinished

inline int minperiod = INT_MAX, maxperiod = 0; // the range of periods that recalc found

// These give the stored points new colours.
void recalc();        // spreads the colours over the periods or exponents in the picture
void rebasin();       // gives each attractor a band of colours
void color_periods(); // gives each period or exponent a fixed colour
