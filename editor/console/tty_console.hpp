// Character terminals.
#pragma once

#include "console/console.hpp"

#include <string_view>
#include <termios.h>

enum class tty_meta_mode : uint8_t {
    none,       // the terminal has no meta key
    eighth_bit, // it sets the eighth bit
    characters, // input has characters of eight bits
};

struct tty_console_data {
    int infd, outfd; // the same unless the console is on standard input and output
    Lisp_Object instream, outstream;
    Lisp_Object terminal_type; // its name
    Lisp_Object controlling_process;
    int cursor_x, cursor_y; // where the next output goes
    int real_cursor_x, real_cursor_y;
    int rows, columns;
    tty_meta_mode meta_mode;
    bool flow_control;
    bool is_controlling_terminal, is_stdio;
    termios saved_modes; // as they were before the editor changed them
};

// The console of the editor's controlling terminal, or nil.
extern Lisp_Object controlling_terminal_console;

inline bool is_tty_console(const console* c)
{
    return std::string_view(c->ops->console_type_name) == "tty";
}
inline tty_console_data* tty_data(const console* c)
{
    return static_cast<tty_console_data*>(c->data);
}
