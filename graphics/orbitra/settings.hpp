// Settings from the options and the keys.
#pragma once

#include "maps.hpp"

#include <climits>
#include <string>

// A part of the plane, and its size in pixels.
struct area {
    double min_x = 0, min_y = 0, x_range = 1, y_range = 1;
    int width = 0, height = 0;

    double max_x() const { return min_x + x_range; }
    double max_y() const { return min_y + y_range; }
};

// The main picture shows initial points of orbits, or pairs of parameters.
inline area main_area = {.width = 490, .height = 390};
inline area orbit_area = {.width = 512, .height = 512};
inline area curve_area = {.width = 490, .height = 390}; // of the critical curves

// How many areas got a value from the options -x, -y, -w and -h: 1 means main_area, 2 also
// orbit_area, 3 all. Such values stay when the map changes.
inline int xflag, yflag, wflag, hflag;
inline bool size_given = false; // with -W or -H

// ---- The map

inline int mapindex = -1; // -1: none has been chosen
inline const map_entry* map = &Maps[0];
inline parameters params;
inline std::array<int, parameter_count> given; // whether each parameter stays when the map changes
inline point start = {0.3, 0.7};               // where orbits start if vexel is not 0
inline int start_x_given, start_y_given;       // the user gave the start point
inline int randinit;                           // a random start point for each row
inline int numeric;                            // approximate derivatives by differences

// What the main picture shows. 0: initial points of orbits. 1: there is no main picture, only the
// window with the orbits. 2: exponents. 3: like 2, but each orbit starts where the last one ended.
// 4: like 2, but orbits start at a critical point.
inline int vexel = 2;
// If vexel is not 0, x and y are the values of the parameters with the numbers p1 and p2.
inline int p1 = 0, p2 = 1;

// ---- The orbits

inline int settle = 256, dwell = 256; // how many iterations to skip, and then how many to use
inline int maxradius = 100;           // orbits escape when x*x + y*y is larger
inline double cdelt = 0.05;           // smaller determinants and distances count as zero
// 0: orbits never escape. 1: they can. 2 to 4: they can, and colours do not show exponents.
inline int mandel = 1;
inline int find = 0;  // look for attractors
inline int Qflag = 0; // the order in which points are visited: see scan.cpp

// ---- What is drawn

inline int portrait = 1;   // orbits
inline int attractors = 0; // only the part of each orbit after it has reached an attractor
inline int upper = 1, lower = 1;
inline int orbits_1d = 0;
inline int histogram = 0;
inline int animate = 0;
inline int clearflag = 0; // clear the orbits after each row
inline int critical = 0, precrit = 0, maxcrit = 4;
inline int axes = 0;
inline int negative = 0; // swap the two bands of colours

inline int numwheels = 16, delay = 0;
inline int STARTCOLOR = 17, MINCOLINDEX = 33;

inline int demo = 0;     // end when the picture is finished
inline int show = 0;     // print the settings and end
inline int savefile = 0; // 1: save the main picture when it is finished; 2: the orbits
inline std::string outname = "orbitra.out";

// ---- Where the settings come from

void parseargs(int argc, char** argv);
[[noreturn]] void usage();
[[noreturn]] void show_defaults();

// Takes the parameters and bounds from map m, except those that the command line gave.
void setparams(int m);
void select_map(int m);

// If a map has been chosen, calls setparams() for it. Then restarts the main picture.
void reset_params();

// Saves the settings that the built-in scenes change, or restores them.
void Save_Parms(bool save);
void Change_Parms(int scene);
constexpr int scene_count = 10;
