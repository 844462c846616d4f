// Frames: what the user sees as a window of the window system, or a terminal's whole screen.
#pragma once

#include "console/device.hpp"
#include "display/specifier.hpp"
#include "display/window.hpp"

struct frame : lcrecord_head {
    console_type_ops* type_ops;
    int32_t rows, cols;
    int32_t px_height, px_width; // of a terminal: rows and columns
    int32_t border_px;
    int32_t pending_rows, pending_cols; // a size change that waits
    window_shadow* shadow_root;
    int32_t change_tick;
    int32_t text_area_offset_y; // pixels of the window system's widgets above the text
    bool scrollbars_left, scrollbars_top;
    window_scrollbar_record *vscrollbar_pool, *hscrollbar_pool;
    Lisp_Object toolbar_state[4];
    void* type_data; // the console type's own
    Lisp_Object owner_device;
    Lisp_Object frame_name;
    Lisp_Object focus_target;
    Lisp_Object root_win, selected_win, minibuf_win, last_nonmini_win;
    Lisp_Object prop_list;
    Lisp_Object buffer_order, buffer_pred;
    Lisp_Object pointer_instance, icon_instance;
    Lisp_Object menubar_state;
    cached_values<frame_value> cached;
    int32_t visibility;    // above 0: visible; below: hidden; 0: not visible
    uint32_t changes : 13; // one bit for each change_kind
    uint32_t created : 1, dead : 1, iconified : 1, clear : 1, has_minibuffer : 1, unsplittable : 1,
        face_cache_reset : 1, size_change_pending : 1, shadow_dirty : 1;
    static record_type_pair type;

    bool live() const { return !dead; }
    bool minibuffer_only() const { return minibuf_win == root_win; }
};

extern int frame_display_in_progress; // a frame is being drawn: its size changes wait

device* device_of(frame* f);
console* console_of(frame* f);
frame* frame_of(window* w);
bool is_window_system_frame(frame* f);

Lisp_Object make_frame(Lisp_Object props, Lisp_Object device);
void delete_frame_internal(frame* f, bool force, bool called_from_delete_device,
                           bool from_io_error);
void select_frame_raw(Lisp_Object frame);
Lisp_Object select_frame(Lisp_Object frame);
Lisp_Object next_frame_internal(Lisp_Object frame, Lisp_Object which_frames, Lisp_Object console,
                                bool backwards);
bool other_visible_frames(frame* f);

void change_frame_size(frame* f, int rows, int cols, bool delay);
void begin_frame_display(frame* f);
void end_frame_display(frame* f);
void set_frame_pointer(frame* f);
void update_frame_icon(frame* f);
void frame_pixel_size_of(frame* f, int rows, int cols, int* width, int* height);
void frame_character_size_of(frame* f, int width, int height, int* rows, int* cols);
