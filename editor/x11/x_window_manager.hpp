// What the window manager is told of a frame.
#pragma once

#include "x11/x_records.hpp"

void x_introduce_to_window_manager(const frame* f); // once its shell has a window
void x_move_wm_command(const frame* f);             // to another frame, when this one goes

struct x_borders {
    Dimension width, height; // both sides together
};
x_borders x_borders_around(const frame* f); // with its title
void x_window_manager_set_methods();
void define_window_manager_symbols();
