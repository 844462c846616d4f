// Menubars, as far as they are the same for every kind of console.
#pragma once

struct frame;

void refresh_frame_menubar(frame* f); // when something about it has changed
