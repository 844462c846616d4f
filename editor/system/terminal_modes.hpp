// The modes of a terminal: as the user's programs leave them, and as the editor wants them.
#pragma once

#include <termios.h>

struct editor_terminal_modes {
    int interrupt_character; // raises SIGINT; -1: none does
    bool flow_control;       // C-s and C-q are the terminal's
    bool eight_bits;
};

int open_terminal(const char* name);                      // -1: there is no terminal of this name
bool hung_up_terminal_is_closed();                        // that of the standard streams
bool read_terminal_modes(int descriptor, termios* modes); // false: it is no terminal any more
// FOUND are the modes that the user's programs have left.
void set_editor_terminal_modes(int descriptor, const termios& found,
                               const editor_terminal_modes& wanted);
void restore_terminal_modes(int descriptor, const termios& modes);

bool terminal_has_eight_bits(int descriptor);
speed_t terminal_speed_code(int descriptor); // as cfgetospeed tells it
int bits_per_second(speed_t code);
void terminal_window_size(int descriptor, int* columns, int* rows); // 0: not known
bool set_descriptor_window_size(int descriptor, int rows, int columns);
