// Animation by moving the colours through the cells of the colour map.
#pragma once

// Moves the colours from START to COUNT by one place after each DELAY, until an event comes.
void Spin(int start, int count, int delay, int direction);

// Moves them CYCLES times around and back again. Events end it only when the user may wait for an
// answer, which UNTIL_EVENT tells.
void DemoSpin(int start, int count, int delay, int cycles, bool until_event);

void Timer(int milliseconds);
