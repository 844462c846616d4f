// The part of the widget library that uses Motif. It makes dialog boxes, and sets the keyboard focus.
#pragma once

#include "widgets/widget_library.hpp"

bool wlib_is_motif_widget(Widget widget);
Widget motif_create_dialog(wlib_instance* instance);
void motif_update_one_widget(wlib_instance* instance, Widget widget, wlib_value* item, bool deep);
void motif_update_one_value(wlib_instance* instance, Widget widget, wlib_value* item);
void motif_destroy_instance(wlib_instance* instance);
void motif_pop_instance(wlib_instance* instance, bool up);
void motif_set_keyboard_focus(Widget parent, Widget widget);
