// Informs the window manager about frames.
#pragma once

#include "x11/x_records.hpp"

void x_introduce_to_window_manager(const frame* f); // call when its shell has a window
void x_move_wm_command(const frame* f); // call when F is deleted: another frame gets WM_COMMAND

struct x_borders {
    Dimension width, height; // sum of both sides
};
x_borders x_borders_around(const frame* f); // includes the title bar
void x_window_manager_set_methods();
void define_window_manager_symbols();
