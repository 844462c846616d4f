// XzwMenu: menubars and menus that pop up, with all of their submenus. Its resource "menu" is the
// tree of items that it shows.
#pragma once

#include "x11/x_headers.hpp"

extern WidgetClass xzw_menu_class;

void xzw_menu_popup(Widget menu, XEvent* event); // at the pointer
bool xzw_menu_is_open(Display* display);
// Closes the menu that is open on DISPLAY, with nothing chosen. False: there is none.
bool xzw_menu_close_open(Display* display);
// Whether EVENT, of another window, belongs to the click before it, which has chosen an item: many click twice
// on whatever they mean.
bool xzw_menu_choice_goes_on(const XButtonEvent& event);
