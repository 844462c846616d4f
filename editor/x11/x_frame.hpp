// The windows of frames on an X display.
#pragma once

#include "x11/x_records.hpp"

frame* resolve_x_frame(Lisp_Object frame); // nil: the selected one
template <class Predicate> frame* find_x_frame(const device* d, Predicate matches)
{
    for (Lisp_Object rest = d->frame_list; is_cons(rest); rest = cdr_of(rest)) {
        frame* f = as<frame>(car_of(rest));
        if (x_data(f) && matches(f))
            return f;
    }
    return nullptr;
}
// These return null when the window or widget belongs to no frame on the device.
frame* x_frame_of_window(const device* d, Window window);     // WINDOW: where text is drawn
frame* x_frame_of_any_window(const device* d, Window window); // WINDOW: any window of the frame
frame* x_frame_of_widget(const device* d, Widget widget);     // WIDGET: any widget in the frame

// The frame widget calls these functions.
void x_shell_set_iconic(Widget shell, bool iconic);
void x_shell_set_size_increments(Widget shell, int width, int height);
void x_shell_set_size_in_cells(Widget shell, int columns, int rows);
int x_gravity_at(bool right_edge, bool bottom_edge); // the gravity that keeps these edges in place

// ---- Properties (x_frame_properties.cpp)

extern Lisp_Object default_x_frame_plist;
Lisp_Object x_window_id(Lisp_Object frame);
Lisp_Object x_frame_get_property(frame* f, Lisp_Object property);
bool x_frame_internal_property_p(frame* f, Lisp_Object property);
Lisp_Object x_frame_list_properties(frame* f);
void x_frame_set_properties(frame* f, Lisp_Object plist);

// A parsed geometry specification, such as "80x24-0+0".
struct x_geometry {
    int flags; // XValue, YValue, WidthValue, HeightValue, XNegative, YNegative
    int x, y;
    unsigned width, height;

    bool has_position() const { return flags & (XValue | YValue); }
    bool has_size() const { return flags & (WidthValue | HeightValue); }
};
void x_set_shell_geometry(frame* f, const x_geometry& geometry);
