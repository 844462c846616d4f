// The display, its colours, and the graphics contexts.
#pragma once

#include <X11/Xlib.h>

// All colour numbers are below this.
constexpr int color_slots = 256;

inline Display* dpy;
inline int screen;
inline int displayplanes;
inline unsigned long background; // black
inline unsigned long foreground; // for borders, and for drawing in exclusive-or mode
inline Colormap cmap;

inline GC Data_GC[color_slots]; // one for each colour; 0 is black, 1 white
inline GC RubberGC;             // exclusive-or mode: drawing twice restores the pixels

// Opens the default display. Ends the program if there is none.
void open_display(const char* program);

// The number of colour cells that can be used, at most color_slots.
int color_cells();

// Creates the colour map and the graphics contexts. `border` is the colour number for window
// borders. It has no effect if it is 0, or if the display has no writable colour cells.
void open_colors(int border);

int screen_width();
int screen_height();

// Sets the title, position and size for the window manager.
void describe_window(Window window, const char* title, const char* icon, int x, int y, int width,
                     int height, char** argv, int argc);

// Marks the window's size as the user's choice, so that window managers don't make the window fit
// the screen.
void keep_size(Window window);

// Asks the window manager to send an event when the user closes the window, instead of ending the
// program. asks_to_close() recognises the event.
void accept_closing(Window window);
bool asks_to_close(const XEvent& event);

// Returns the number of waiting events. If the program is not busy, waits for the first one. If it
// is busy, asks the server at most a thousand times a second, so frequent calls are cheap.
int queued_events(bool busy);
