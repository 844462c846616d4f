#include "cycling.hpp"

#include "cells.hpp"

#include <poll.h>

#include <algorithm>
#include <chrono>
#include <thread>

void Timer(int milliseconds)
{
    if (milliseconds > 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

// In milliseconds; faster steps can't be seen.
constexpr int shortest_step = 16;

static void wait_for_event(int milliseconds)
{
    pollfd server{ConnectionNumber(dpy), POLLIN, 0};
    poll(&server, 1, milliseconds);
}

// Each entry of Colors keeps its colour, and gets the cell of its neighbour.
static void rotate(int start, int count, int direction)
{
    if (count - start < 2)
        return;
    unsigned long cells[color_slots];
    for (int i = start; i < count; ++i)
        cells[i] = Colors[i].pixel;
    std::rotate(cells + start, direction ? cells + start + 1 : cells + count - 1, cells + count);
    for (int i = start; i < count; ++i)
        Colors[i].pixel = cells[i];
}

void Spin(int start, int count, int delay, int direction)
{
    if (displayplanes < 2 || XPending(dpy))
        return;
    cell_writer cells;
    while (!XPending(dpy)) {
        rotate(start, count, direction);
        cells.write(count);
        XFlush(dpy);
        wait_for_event(std::max(delay, shortest_step));
    }
}

void DemoSpin(int start, int count, int delay, int cycles, bool until_event)
{
    if (displayplanes < 2)
        return;
    using namespace std::chrono;
    const auto begin = steady_clock::now();
    cell_writer cells;
    int step = 0;
    for (int direction : {1, 0})
        for (int turn = 0; turn < count * cycles && !(until_event && XPending(dpy)); ++turn) {
            rotate(start, count, direction);
            // If the display is slow, skip steps to finish on time.
            if (steady_clock::now() - begin > ++step * milliseconds(delay + 1))
                continue;
            cells.write(count);
            XSync(dpy, False);
            if (until_event)
                wait_for_event(delay);
            else
                Timer(delay);
        }
    cells.write(count);
}
