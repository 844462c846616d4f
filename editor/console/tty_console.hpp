// Character terminals.
#pragma once

#include "console/console.hpp"
#include "console/device.hpp"
#include "core/dynarr.hpp"

#include <string_view>
#include <termios.h>

enum class tty_meta_mode : uint8_t {
    none,       // the terminal has no meta key
    eighth_bit, // it sets the eighth bit
    characters, // input has characters of eight bits
};

// What the terminal database says about the terminal; a string that it does not have is null.
struct tty_capabilities {
    const char *move_to, *up, *down, *left, *right;
    const char *clear_screen, *clear_line_end;
    const char *standout_on, *standout_off, *underline_on, *underline_off;
    const char *blink_on, *bold_on, *dim_on, *all_attributes_off;
    const char *visible_bell, *audible_bell;
    const char *cursor_normal, *start_motion, *end_motion, *keypad_on, *keypad_off;
    // The mode leaves blanks on the screen, so it is not used.
    bool standout_glitch, underline_glitch;
};

struct tty_console_data {
    int infd, outfd;           // the same unless the console is on standard input and output
    Lisp_Object terminal_type; // its name
    Lisp_Object controlling_process;
    int cursor_x, cursor_y;           // where the next output goes
    int real_cursor_x, real_cursor_y; // where the terminal's cursor is; -1: not known
    int rows, columns;
    tty_meta_mode meta_mode;
    bool flow_control;
    bool is_controlling_terminal, is_stdio;
    termios saved_modes; // as they were before the editor changed them
    tty_capabilities can;
    char* capability_text;
    Dynarr<char> output; // not written yet
};

// The console of the editor's controlling terminal, or nil.
extern Lisp_Object controlling_terminal_console;

inline bool is_tty_console(const console* c)
{
    return c->ops == &tty_console_type;
}
inline tty_console_data* tty_data(const console* c)
{
    return static_cast<tty_console_data*>(c->data);
}

// ---- Output (tty_output.cpp): collected, and written when a batch of it is complete

void tty_set_logical_cursor(frame* f, int row, int column);
void tty_output_bytes(console* c, const char* bytes, int count); // at the logical cursor
void tty_emit_capability(console* c, const char* capability);    // null: nothing
void tty_flush_output(console* c);
void tty_finish_output(device* d); // the terminal's cursor goes where it belongs
void tty_send_init_strings(console* c);
void tty_send_reset_strings(console* c);
void tty_park_cursor_at_bottom(console* c);
