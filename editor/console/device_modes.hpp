// A device is in editor modes while the editor uses it: its terminal passes on what is typed, and
// its window system tells when there is input. core/services.hpp has the operations on all devices
// and on those of the controlling terminal.
#pragma once

#include "console/device.hpp"

void device_init_baud_rate(device* d);
void device_enter_editor_modes(device* d);
void device_restore_modes(device* d);
void console_enter_editor_modes(console* c);
void console_restore_modes(console* c);
void console_redraw(const console* c); // at the next redisplay: others have written on its terminal
