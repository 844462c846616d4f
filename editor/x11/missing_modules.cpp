// Does nothing in place of the modules that do not exist yet. Each name gives way to the real one.

#include "widgets/widget_library.hpp"
#include "x11/phases.hpp"
#include "x11/x_menu.hpp"
#include "x11/x_scrollbar.hpp"
#include "x11/x_selection.hpp"

#define MISSING __attribute__((weak))

MISSING void x_menubar_set_methods() {}
MISSING void x_scrollbar_set_methods() {}
MISSING void x_toolbar_set_methods() {}
MISSING void register_symbols_x_gui() {}
MISSING void register_symbols_x_menubar() {}
MISSING void register_symbols_x_selection() {}
MISSING void register_variables_x_gui() {}
MISSING void register_variables_x_menubar() {}
MISSING void register_variables_x_scrollbar() {}
MISSING void register_variables_x_selection() {}

MISSING int x_selection_timeout;
MISSING int popup_up_p;
MISSING void x_init_selection_atoms(device*) {}
MISSING bool initialize_frame_menubar(frame*)
{
    return false;
}
MISSING bool x_window_is_scrollbar_widget(frame*, Window)
{
    return false;
}
MISSING void x_update_frame_scrollbars(frame*) {}
MISSING void x_on_selection_request(XSelectionRequestEvent*) {}
MISSING void x_on_selection_clear(XSelectionClearEvent*) {}
MISSING void x_on_selection_notify(XSelectionEvent*) {}
MISSING void x_on_property_notify(XPropertyEvent*) {}
MISSING Widget wlib_raise_popups()
{
    return nullptr;
}
MISSING void wlib_set_keyboard_focus(Widget, Widget) {}
