// The order in which the points of the main picture are computed.
#pragma once

inline int run;       // the picture is being computed
inline bool finished; // all its points are

// The next point: in the plane, and in pixels from the lower left corner.
inline double x, y;
struct pixel_place {
    int p, q;
};
inline pixel_place raster;

// Starts the picture anew.
void start_scan();
void newframe(); // in cleared windows

// Advances to the next point and does what is due at ends of rows and of the picture.
void increment();

enum class scan_event { none, row_end, pass_end, picture_end };
scan_event advance();
