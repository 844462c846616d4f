// The program's windows: the picture, information and help.
#pragma once

#include <X11/Xlib.h>

inline Window canvas, info, help;
inline bool info_up, help_up;

void create_windows(int argc, char** argv);
void install_wheel(); // fills the colour map

void print_info(); // does nothing while its window is hidden
void print_help();
void toggle_info();
void toggle_help();
