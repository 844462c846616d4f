// The program's windows.
#pragma once

#include "pictures.hpp"
#include "settings.hpp"

struct plot_window {
    const char* title;
    const char* icon;
    char close_key;            // does what the user means by closing it
    area* shown = nullptr;     // none: texts or colours
    picture* pixmap = nullptr; // none: print draws the text again
    void (*print)() = nullptr;
    int* setting = nullptr; // asks for the window; commands that show or hide it change it too

    Window id = None;
    bool up = false;                     // it has been mapped
    int width = 0, height = 0;           // when its size was last told
    XRectangle exposed = {};             // must be painted again
    bool diagonal = false, axes = false; // lie over the picture
};

extern plot_window canvas, lyajec, trajec, crijec, prejec, colwin, hisbar, info, help;

inline picture pixcan, pixlya, pixtra, pixcri, pixpre, pixbar, pixcol;

// The main window, of `canvas` and `lyajec` the one whose picture is being computed. The other one
// keeps its own.
inline plot_window* which = &lyajec;
picture& main_picture();
plot_window& other_main();

// The offset of the orbits in their window, on the title page.
inline int xmargin, ymargin;

void create_windows(int argc, char** argv);
plot_window* find_window(Window id); // null: it is none of ours

// The last window stays: nothing could bring any other back.
void raise(plot_window& window);
void hide(plot_window& window);
bool others_up(const plot_window& window);
void set_shown(plot_window& window, bool up); // and its setting
void hold_main(plot_window& window);          // it is the main window from now on

// Shows the windows that the settings ask for, at least one, and empties them.
void Raise_Maps();

void name_orbits();                       // gives the orbit window its title
void place_orbits(int width, int height); // puts it into its place
void spread_orbits(int corner);           // as large as the screen, from this place on

void install_wheel(); // fills the colour map

void Clear(plot_window& window);
void expose_all(plot_window& window); // something has been drawn over its picture
void AllFlushBuffer();
void redisplay_exposed(); // paints what has been exposed
void resize(plot_window& window);
[[noreturn]] void Cleanup(int status);

// Drawn in exclusive-or mode: a second time removes them.
void Draw_Diagonal(plot_window& window);
void Draw_Axes(plot_window& window);
