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

    Window id = None;
    bool up = false;                     // it has been mapped
    XRectangle exposed = {};             // must be painted again
    bool diagonal = false, axes = false; // lie over the picture
};

extern plot_window canvas, lyajec, trajec, crijec, prejec, colwin, hisbar, info, help;

// The main picture has two windows; `which` shows it.
inline picture pixmap, pixtra, pixcri, pixpre, pixbar, pixcol;
inline plot_window* which = &lyajec;

// The offset of the orbits in their window, on the title page.
inline int xmargin, ymargin;

void create_windows(int argc, char** argv);
plot_window* find_window(Window id); // null: it is none of ours

void raise(plot_window& window);
void hide(plot_window& window);
bool others_up(const plot_window& window);
void hold_main(plot_window& window); // the main picture moves there

// Shows the windows that the settings ask for, and empties them.
void Raise_Maps();

void name_orbits();                       // gives the orbit window its title
void place_orbits(int width, int height); // puts it into its place
void spread_orbits(int corner);           // as large as the screen, from this place on

void install_wheel(); // fills the colour map

void Clear(plot_window& window);
void AllFlushBuffer();
void redisplay_exposed(); // paints what has been exposed
void resize(plot_window& window);
[[noreturn]] void Cleanup(int status);

// Drawn in exclusive-or mode: a second time removes them.
void Draw_Diagonal(plot_window& window);
void Draw_Axes(plot_window& window);
