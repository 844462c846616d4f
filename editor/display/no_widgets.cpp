// What frames are told while there are no scrollbars, toolbars and menubars.

#include "console/menubar.hpp"
#include "display/scrollbar.hpp"
#include "display/toolbar.hpp"

[[gnu::weak]] void init_device_scrollbars(device*) {}
[[gnu::weak]] void init_global_scrollbars(device*) {}
[[gnu::weak]] void setup_frame_scrollbar_state(frame*) {}
[[gnu::weak]] void release_frame_scrollbar_pools(frame*) {}
[[gnu::weak]] void refresh_window_scrollbars(window*, window_shadow*, bool, bool) {}
[[gnu::weak]] void release_mirror_scrollbars(window_shadow*) {}

[[gnu::weak]] void init_device_toolbars(device*) {}
[[gnu::weak]] void init_global_toolbars(device*) {}
[[gnu::weak]] void setup_frame_toolbar_state(frame*) {}
[[gnu::weak]] void release_frame_toolbar_state(frame*) {}
[[gnu::weak]] void refresh_frame_toolbars(frame*, bool) {}
[[gnu::weak]] Lisp_Object toolbar_button_at_pixel(frame*, int, int)
{
    return nil;
}

[[gnu::weak]] void refresh_frame_menubar(frame*) {}
