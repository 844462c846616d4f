// Menubars and pop-up menus, as far as they are the same for every kind of console.
#pragma once

#include "core/object.hpp"

struct frame;

void refresh_frame_menubar(frame* f);

extern Lisp_Object current_menubar, menubar_configuration, menubar_pointer_glyph;
extern Lisp_Object blank_menubar; // for frames without menus; it is hidden
extern bool menubar_show_keybindings, popup_menu_titles;
