// Redraws or recolours the stored main picture.
#pragma once

#include <climits>

void replay();  // in the stored colours
void restart(); // computes it again
void jumpwin(); // shows it in cleared windows, and continues an unfinished one

inline int minperiod = INT_MAX, maxperiod = 0; // the range of periods that recalc found

// New colours for the stored points.
void recalc();        // spread over the periods or exponents in the picture
void rebasin();       // a band for each attractor
void color_periods(); // a colour for each period or exponent
