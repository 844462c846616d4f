// Frames: top-level windows of the window system, or a terminal's whole screen.
#pragma once

#include "console/device.hpp"
#include "display/specifier.hpp"
#include "display/window.hpp"

struct frame : lcrecord_head {
    console_type_ops* type_ops;
    int32_t rows, cols;
    int32_t px_height, px_width; // on a terminal: rows and columns
    int32_t border_px;
    int32_t toolbar_px[4];              // pixels that each toolbar takes from the windows
    int32_t pending_rows, pending_cols; // the new size, if size_change_pending
    int32_t change_tick;
    int32_t text_area_offset_y; // height of the window system's widgets above the text
    bool scrollbars_left, scrollbars_top;
    window_scrollbar_record *vscrollbar_pool, *hscrollbar_pool;
    Lisp_Object toolbar_state[4];
    void* type_data; // private to the console type
    Lisp_Object owner_device;
    Lisp_Object frame_name;
    Lisp_Object focus_target;
    Lisp_Object root_win, selected_win, minibuf_win, last_nonmini_win;
    Lisp_Object prop_list;
    Lisp_Object buffer_order, buffer_pred;
    Lisp_Object pointer_instance, icon_instance;
    Lisp_Object menubar_state;
    cached_values<frame_value> cached;
    int32_t visibility;    // above 0: visible; below 0: covered; 0: not on the screen
    uint32_t changes : 13; // one bit for each change_kind
    uint32_t created : 1, dead : 1, iconified : 1, clear : 1, has_minibuffer : 1, unsplittable : 1,
        face_cache_reset : 1, size_change_pending : 1;
    static record_type_pair type;

    bool live() const { return !dead; }
    bool minibuffer_only() const { return minibuf_win == root_win; }
    bool has_toolbars() const { return type_ops->toolbar_output_frame_op; } // not on terminals
};

extern int frame_display_in_progress; // above 0 while a frame is drawn: size changes must wait

inline device* device_of(const frame* f)
{
    return as<device>(f->owner_device);
}
inline console* console_of(const frame* f)
{
    return as<console>(device_of(f)->console);
}
inline frame* frame_of(const window* w)
{
    return as<frame>(w->owner_frame);
}
bool is_window_system_frame(const frame* f); // on an X display
bool is_terminal_frame(const frame* f);
bool is_stream_frame(const frame* f);

template <class Function> void for_every_frame(Function function)
{
    for_each_device([&](device* d) {
        for (Lisp_Object f = d->frame_list; is_cons(f); f = cdr_of(f))
            function(as<frame>(car_of(f)));
    });
}

// ---- Frames (frame.cpp)

frame* resolve_frame_device_or_console_arg(Lisp_Object object); // nil: the selected frame
frame* device_selected_frame_or_error(device* d);
Lisp_Object frame_first_leaf(frame* f);
Lisp_Object frame_selected_window(Lisp_Object frame);
void set_frame_selected_window_raw(frame* f, Lisp_Object window);
void select_frame_record(Lisp_Object frame); // only select_window calls this
// Whether the selected frame of F's device is not F, but uses F's minibuffer.
bool frame_hosts_selected_minibuffer_p(frame* f);
Lisp_Object find_frame_if(bool (*predicate)(Lisp_Object frame, void* data), void* data);

void create_minibuffer_window(frame* f);
Lisp_Object make_frame(Lisp_Object props, Lisp_Object device);
void delete_frame_core(frame* f, bool force, bool from_device_deletion, bool from_io_error);
void delete_frame_with_last_window(frame* f, bool force);

// ---- The cyclic order (frame_cycle.cpp)

bool other_visible_frame_p(frame* f);
bool device_matches_frame_spec(Lisp_Object frame, Lisp_Object device, Lisp_Object spec);
Lisp_Object step_frame_cycle(Lisp_Object frame, Lisp_Object frame_type, Lisp_Object device_spec);
Lisp_Object step_frame_cycle_back(Lisp_Object frame, Lisp_Object frame_type,
                                  Lisp_Object device_spec);

// ---- Properties, visibility, titles

Lisp_Object set_frame_properties(Lisp_Object frame, Lisp_Object plist);
void set_frame_minibuffer_property(frame* f, Lisp_Object value);
Lisp_Object make_frame_visible(Lisp_Object frame);
void refresh_frame_title_and_icon_name(frame* f);
void refresh_frame_icon(frame* f);
void frame_icon_glyph_changed(Lisp_Object glyph, Lisp_Object property, Lisp_Object locale);

// ---- Sizes (frame_size.cpp)

// DELAY: change the size only when the frame is next redisplayed.
void request_frame_size(frame* f, int rows, int columns, bool delay);
void request_frame_char_size(frame* f, int columns, int rows, bool pretend);
void place_windows_beside_toolbars(frame* f);
// Return the pixels between the windows and the frame's edge or toolbar; 0 on terminals.
int space_right_of_windows(const frame* f);
int space_below_windows(const frame* f);
void make_room_for_line_ends(); // call after a truncation or continuation glyph changed
void begin_frame_display();
void end_frame_display(frame* f);
void end_all_frame_displays();
void frame_pixels_to_chars(frame* f, int width, int height, int* columns, int* rows);
void frame_chars_to_pixels(frame* f, int columns, int rows, int* width, int* height);
// Round a pixel size down to the nearest one that holds whole characters.
void round_frame_pixel_size(frame* f, int width, int height, int* rounded_width,
                            int* rounded_height);
