// XzwMenu: menubars and pop-up menus, with all of their submenus. The resource "menu" is the tree
// of items to show.
#pragma once

#include "x11/x_headers.hpp"

extern WidgetClass xzw_menu_class;

void xzw_menu_popup(Widget menu, XEvent* event); // at the pointer
bool xzw_menu_is_open(Display* display);
// Close the open menu on DISPLAY without a choice. Return false when none is open.
bool xzw_menu_close_open(Display* display);
// Return true if EVENT is the second press of a double click on a menu item, or its release. The
// caller should ignore both: the press would take the focus from a dialog that the item's command
// has opened, and the release would answer a command that reads a key.
bool xzw_menu_was_double_clicked(const XButtonEvent& event);
