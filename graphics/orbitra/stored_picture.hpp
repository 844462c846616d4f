// The main picture as it is stored: drawn again, or in other colours.
#pragma once

#include <climits>

void replay();  // in the stored colours
void restart(); // computes it again
void jumpwin(); // shows it in cleared windows; an unfinished picture goes on

inline int minperiod = INT_MAX, maxperiod = 0; // that recalc found

// New colours for the stored points.
void recalc();        // spread over the periods, or the exponents, that there are
void rebasin();       // a band for each attractor
void color_periods(); // as they were computed
