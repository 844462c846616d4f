// Settings from the options, the keys and state files.
#pragma once

#include "cells.hpp"

#include <string>

// The parameters that the picture shows: a to the right, b downwards.
struct rectangle {
    double min_a = 2, a_range = 2, min_b = 2, b_range = 2;

    double max_a() const { return min_a + a_range; }
    double max_b() const { return min_b + b_range; }
};

inline rectangle shown;
// Whether -a, -b, -w and -h were given. Their values in `shown` stay when the map changes.
inline int aflag, bflag, wflag, hflag;

inline int width = 256, height = 256;      // below 1: as large as the display
inline int xposition = -1, yposition = -1; // below 0: in the middle

// ---- The orbits

inline int settle = 50, dwell = 100;
inline double start_x = 0.5;
inline int useprod = 1; // multiply derivatives instead of adding their logarithms

// The map, or the maps that alternate if has_map_sequence is set.
inline int mapindex = 0;
constexpr int longest_map_sequence = 16;
inline int has_map_sequence = 0, map_sequence[longest_map_sequence] = {},
           map_sequence_length = longest_map_sequence;

// Which parameter each step takes: 0 is a, 1 is b.
constexpr int longest_pattern = 64;
inline int has_pattern = 0, pattern[longest_pattern], pattern_length = longest_pattern;
inline int Rflag = 0;     // the pattern is random
inline double prob = 0.5; // the probability of b in a random pattern

std::string digits(const int* entries, int count); // a pattern as text, such as "001"

struct map_entry {
    const char* name;
    double (*map)(double x, double r);
    double (*deriv)(double x, double r);
    double low, high; // the useful range of r, which the picture shows first
};
constexpr int map_count = 5;
extern const map_entry Maps[map_count];

void select_map(int number); // also sets the rectangle to show
void randomize_pattern();

// ---- Colours

inline int numwheels = 16, delay = 0, stripe_interval = 7;
inline int maxcolor = color_slots; // the largest allowed number of colours
// Positive exponents use the colours from startcolor on, all others those from mincolindex on.
inline int startcolor = 17, mincolindex = 33;
inline int color_offset = 96; // has no effect, but state files contain it
inline int numcolors, numfreecols, lowrange;
inline int negative = 1; // 0: swap the colours of positive and negative exponents
inline double minvexel = 1;
inline double maxexp = minvexel, minexp = -minvexel; // beyond these exponents, the colours repeat

// ---- Files

inline std::string outname = "vexel.ppm", savname = "vexel.sav", inname = "vexel.sav";
inline int savefile = 0, storefile = 0, restfile = 0;
inline bool size_given = false; // with -W or -H

inline int show = 0, demo = 0;

void parseargs(int argc, char** argv);
[[noreturn]] void show_defaults();
