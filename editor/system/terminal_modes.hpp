// The modes that a terminal is in while the editor uses it, and what it was in before.
#pragma once

struct console;
struct device;

void device_enter_editor_modes(device* d);
void console_enter_editor_modes(console* c);
void device_restore_modes(device* d);
void console_restore_modes(console* c); // all_consoles_restore_modes is in core/services.hpp

// Of the terminal that controls the editor's process group, if the editor uses it.
bool controlling_console_is_live();
void controlling_console_enter_editor_modes();
void controlling_console_restore_modes();
void controlling_console_redraw(); // at the next redisplay

// SIGPOLL when there is input.
void devices_enable_input_signals();
void devices_disable_input_signals();

void device_init_baud_rate(device* d);
void tty_window_size(device* d, int* columns, int* rows); // 0 0: not known
bool tty_eight_bit_p(device* d);
