// XzwScrollBar: a range of numbers, a slider on it, and callbacks for the user's actions.
#pragma once

#include "x11/x_headers.hpp"

extern WidgetClass xzw_scrollbar_class;

enum class xzw_scrollbar_reason : int {
    value_changed = 2,
    increment,
    decrement,
    page_increment,
    page_decrement,
    to_top,
    to_bottom,
    drag,
};
// The call data of the callbacks. It has the same layout as for Motif's scrollbars.
struct xzw_scrollbar_call_data {
    xzw_scrollbar_reason reason;
    XEvent* event;
    int value, pixel;
};

void xzw_scrollbar_set_values(Widget scrollbar, int value, int slider_size, int increment,
                              int page_increment, bool notify);
void xzw_scrollbar_get_values(Widget scrollbar, int* value, int* slider_size, int* increment,
                              int* page_increment); // each pointer may be null
void xzw_scrollbar_stop(Widget scrollbar); // ends the user's action; call before hiding the widget
