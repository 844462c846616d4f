// The widget library's back end for menus and scrollbars. The Motif back end, which makes dialog
// boxes, also uses some of these functions.
#pragma once

#include "widgets/widget_library.hpp"

struct wlib_creation {
    const char* type_name;
    Widget (*create)(wlib_instance* instance);
};
extern const wlib_creation xzw_creation_table[4];

bool wlib_is_xzw_widget(Widget widget);
void xzw_update_one_widget(wlib_instance* instance, Widget widget, wlib_value* item, bool deep);
void xzw_popup_menu(Widget widget, XEvent* event);
void xzw_destroy_instance(wlib_instance* instance);

enum class wlib_scroll_action : int {
    line_back,
    line_forward,
    page_back,
    page_forward,
    drag,
    changed, // also sent at the end of a drag
    to_start,
    to_end,
};
// The call data of a scrollbar's pre-activate callback.
struct wlib_scroll_event {
    wlib_scroll_action action;
    int position;
    Time time;
};

// Return the label that the user's resources give for NAME, or null.
const char* wlib_label_resource(Widget widget, const char* name);

// ---- Widget trees

// Call FUNCTION for every descendant of WIDGET, always for children before their parent.
void wlib_apply_to_descendants(Widget widget, void (*function)(Widget widget, XtPointer argument),
                               XtPointer argument);
// Call FUNCTION for the descendants of WIDGET, parents before their children, until a call does not
// return 0. Return the result of the last call.
int wlib_apply_until(Widget widget, int (*function)(Widget widget, XtPointer argument),
                     XtPointer argument);
Widget* wlib_composite_children(Widget widget, unsigned* count); // the caller frees the result
bool wlib_widget_being_destroyed(Widget widget);
