// Two pictures: the current one, and an earlier one to return to.
#pragma once

#include "memory.hpp"
#include "pictures.hpp"
#include "settings.hpp"

struct frame_slot {
    rectangle shown;
    int map = 0;
    memory<double> exponents = {nullptr, std::free}; // row by row from the top
    int expind = 0;                                  // how many exponents are computed
};

inline frame_slot frames[2];
inline int frame = 0, maxframe = 0;
inline int run = 1; // the picture is being computed

inline picture pixmap;

void setupmem(); // allocates the exponents for the current size; ends the program on failure
inline bool complete()
{
    return frames[frame].expind >= width * height;
}

void Clear();
void restart(); // computes the picture again
void replay();  // draws what has been computed

void zoom_to(const rectangle& part);
void next_map();

void go_down();
void go_back();
void go_init();
void Destroy_frame();
void Cycle_frames();
