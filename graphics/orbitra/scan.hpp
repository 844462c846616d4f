// The order in which the points of the main picture are computed.
#pragma once

inline int run;       // the picture is being computed
inline bool finished; // all points of the picture are computed

// The next point: in the plane, and in pixels from the lower left corner.
inline double x, y;
struct pixel_place {
    int p, q;
};
inline pixel_place raster;

// Restarts the picture.
void start_scan();
void newframe(); // restarts the picture, and clears its windows

// Moves to the next point, and handles the ends of rows and of the picture.
void increment();

enum class scan_event { none, row_end, pass_end, picture_end };
scan_event advance();
