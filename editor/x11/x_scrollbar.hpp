// Scrollbars of windows on X displays.
#pragma once

#include "x11/x_records.hpp"

bool x_window_is_scrollbar_widget(frame* f, Window window);
void x_update_frame_scrollbars(frame* f);
void x_stop_scrollbars(frame* f); // ends drags; call when F is hidden
