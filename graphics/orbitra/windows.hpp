#pragma once

#include "pictures.hpp"
#include "settings.hpp"

struct plot_window {
    const char* title;
    const char* icon;
    char close_key;
    area* shown = nullptr;     // null: the window shows text or colours
    picture* pixmap = nullptr; // null: print() draws the text again
    void (*print)() = nullptr;
    int* setting = nullptr; // a setting that is 1 while the window is shown

    Window id = None;
    bool up = false;                     // the window is mapped
    int width = 0, height = 0;           // its last reported size
    XRectangle exposed = {};             // must be repainted
    bool diagonal = false, axes = false; // are drawn over the picture
};

extern plot_window canvas, lyajec, trajec, crijec, prejec, colwin, hisbar, info, help;

inline picture pixcan, pixlya, pixtra, pixcri, pixpre, pixbar, pixcol;

// The main window: `canvas` or `lyajec`, whichever shows the picture being computed. The other one
// keeps its picture.
inline plot_window* which = &lyajec;
picture& main_picture();
plot_window& other_main();

// The offset of the orbits in their window: 0 except on the title page.
inline int xmargin, ymargin;

void create_windows(int argc, char** argv);
plot_window* find_window(Window id); // null: the program has no such window

void raise(plot_window& window);

// Does nothing for the last visible window, because users need one to press keys in.
void hide(plot_window& window);
bool others_up(const plot_window& window);
void set_shown(plot_window& window, bool up); // shows or hides a window, and changes its setting
void hold_main(plot_window& window);          // makes this the main window

// Shows and clears the windows that the settings request.
void Raise_Maps();

void name_orbits(); // gives the orbit window its title
// Moves and resizes the orbit window. Raise_Maps() shows it, if it is needed.
void place_orbits(int width, int height);
// Draws the orbits in another window, as large as the screen, until place_orbits() is called.
void spread_orbits(int corner);

void install_wheel(); // fills the colour map

void Clear(plot_window& window);
void expose_all(plot_window& window); // marks the whole window to be repainted
void AllFlushBuffer();
void redisplay_exposed();
void resize(plot_window& window);
[[noreturn]] void Cleanup(int status);

// Lines in exclusive-or mode: a second call removes them.
void Draw_Diagonal(plot_window& window);
void Draw_Axes(plot_window& window);
