// A device is in editor modes while the editor uses it: its terminal passes on each key at once, and C-g interrupts
// the editor.
#pragma once

#include "console/device.hpp"

void device_init_baud_rate(device* d);
void device_enter_editor_modes(device* d);
void device_restore_modes(device* d);
void console_enter_editor_modes(console* c);
void console_restore_modes(console* c);
// Whether another console than C is in use. Suspended terminals do not count.
bool is_used_without(const console* c);
void console_redraw(const console* c); // draws the whole screen at the next redisplay
