// Terminal modes: reading and restoring those of the user, and setting those of the editor.
#pragma once

#include <termios.h>

struct editor_terminal_modes {
    int interrupt_character; // raises SIGINT; -1: none does
    bool flow_control;       // C-s and C-q stop and continue the output
    bool eight_bits;
};

int open_terminal(const char* name);
bool hung_up_terminal_is_closed();
bool read_terminal_modes(int descriptor, termios* modes); // false: it is no longer a terminal
// FOUND are the modes from before the editor started.
void set_editor_terminal_modes(int descriptor, const termios& found,
                               const editor_terminal_modes& wanted);
void restore_terminal_modes(int descriptor, const termios& modes);

bool terminal_has_eight_bits(int descriptor);
speed_t terminal_speed_code(int descriptor); // as returned by cfgetospeed
int bits_per_second(speed_t code);
void terminal_window_size(int descriptor, int* columns, int* rows); // 0: not known
bool set_descriptor_window_size(int descriptor, int rows, int columns);
