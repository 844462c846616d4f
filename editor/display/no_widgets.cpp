// What frames are told while there are no menubars.

#include "console/menubar.hpp"

[[gnu::weak]] void refresh_frame_menubar(frame*) {}
