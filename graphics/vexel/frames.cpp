// Zooms in and out, and redraws pictures.

#include "frames.hpp"

#include "compute.hpp"
#include "screens.hpp"

#include <cstdio>
#include <utility>

void setupmem()
{
    for (frame_slot& slot : frames) {
        slot.exponents = allocate<double>(width, height);
        slot.expind = 0;
        if (!slot.exponents) {
            std::fputs("Error malloc'ing exponent array.\n", stderr);
            std::exit(255);
        }
    }
}

void Clear()
{
    InitBuffer(pixmap);
    fill(pixmap, 0, 0, 0, width, height);
}

void restart()
{
    InitBuffer(pixmap);
    frames[frame].expind = 0;
    run = 1;
}

static void draw_slot(const frame_slot& slot)
{
    for (int i = 0; i < slot.expind; ++i)
        plot(i, slot.exponents[size_t(i)]);
    FlushBuffer(pixmap);
}

void replay()
{
    draw_slot(frames[frame]);
}

static void start_picture(const rectangle& part)
{
    shown = frames[frame].shown = part;
    frames[frame].map = mapindex;
    restart();
    Clear();
    print_info();
}

// The first zoom uses slot 1. All later ones use slot 0, until Destroy_frame() is called.
void zoom_to(const rectangle& part)
{
    frame = (maxframe + 1) % 2;
    maxframe = 1;
    start_picture(part);
}

void next_map()
{
    select_map((mapindex + 1) % map_count);
    start_picture(shown);
}

// Shows the picture of the current slot, and continues it if it is unfinished.
static void jumpwin()
{
    select_map(frames[frame].map);
    shown = frames[frame].shown;
    Clear();
    replay();
    run = !complete();
}

void go_down()
{
    frame = frame < maxframe ? frame + 1 : 0;
    jumpwin();
}

void go_back()
{
    frame = frame > 0 ? frame - 1 : maxframe;
    jumpwin();
}

void go_init()
{
    frame = 0;
    jumpwin();
}

void Destroy_frame()
{
    if (!maxframe)
        return;
    if (frame == 0)
        std::swap(frames[0], frames[1]);
    maxframe = 0;
    go_init();
}

void Cycle_frames()
{
    for (int slot = 0; slot <= maxframe; ++slot)
        draw_slot(frames[slot]);
}
