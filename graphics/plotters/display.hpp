// The display that a plotter draws on, and what it draws with.
#pragma once

#include <X11/Xlib.h>

// Colours have numbers below this.
constexpr int color_slots = 256;

inline Display* dpy;
inline int screen;
inline int displayplanes;
inline unsigned long background; // black
inline unsigned long foreground; // borders, and what is drawn in exclusive-or mode
inline Colormap cmap;

inline GC Data_GC[color_slots]; // each draws in its colour; 0 is black, 1 white
inline GC RubberGC;             // draws in exclusive-or mode: twice is not at all

// Opens the default display; without one the program ends.
void open_display(const char* program);

// The colours that the display, or this program for it, can tell apart.
int color_cells();

// Creates the colour map and the graphics contexts. The borders are in colour BORDER where colours
// can be changed.
void open_colors(int border);

int screen_width();
int screen_height();

// Sets the names, place and size that window managers ask for.
void describe_window(Window window, const char* title, const char* icon, int x, int y, int width,
                     int height, char** argv, int argc);

// The user has asked for the window's size: window managers leave it alone then, and don't make the
// window fit the screen.
void keep_size(Window window);

// Window managers ask the program to close a window instead of ending it.
void accept_closing(Window window);
bool asks_to_close(const XEvent& event);

// How many events wait. An idle program sleeps until there is one. A busy one can call this after
// each point: the server is asked a thousand times a second.
int queued_events(bool busy);
