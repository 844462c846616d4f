// Animates a picture by moving the colours through the cells of the colour map.
#pragma once

// Rotates the colours from Colors[start] to Colors[count - 1] by one cell after each delay, until
// an event arrives. Delays are in milliseconds.
void Spin(int start, int count, int delay, int direction);

// Moves the colours by count * cycles cells, and then back. With until_event, an event ends this
// early.
void DemoSpin(int start, int count, int delay, int cycles, bool until_event);

void Timer(int milliseconds);
