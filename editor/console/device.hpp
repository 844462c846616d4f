// A device: a screen that frames are shown on.
#pragma once

#include "console/console.hpp"
#include "core/services.hpp"

struct device : lcrecord_head {
    console_type_ops* ops;
    Lisp_Object name;
    Lisp_Object connection, canonical_connection;
    Lisp_Object frame_list; // newest first
    Lisp_Object console;
    Lisp_Object selected_frame;
    Lisp_Object focus_frame;          // has the keyboard focus now
    Lisp_Object focus_selected_frame; // like focus_frame, but set later: see focus.cpp
    Lisp_Object focus_given_frame;    // the editor has requested the focus for it
    Lisp_Object device_class;         // `color', `grayscale', `mono' or nil
    Lisp_Object tag_matches;          // whether each specifier tag applies: ((TAG . t-or-nil) ...)
    Lisp_Object color_cache, font_cache, image_instance_cache;
    void* data;            // private data of the device type
    uint32_t changes : 13; // one bit for each change_kind
    int32_t baud_rate;
    int32_t input_descriptor;
    bool in_editor_modes; // device_modes.hpp
    bool input_signals;   // input raises SIGIO
    static record_type_pair type;

    bool live() const { return ops != &dead_console_type; }
};

extern volatile int async_device_change_count; // window-size changes that are not applied yet

Lisp_Object make_device(Lisp_Object type, Lisp_Object connection, Lisp_Object props);
// FROM_CONSOLE: the console itself is being deleted.
void remove_device(device* d, bool force, bool from_console, bool from_io_error);
Lisp_Object device_io_error_delete(Lisp_Object device);
Lisp_Object dfw_device(Lisp_Object object); // of a device, frame or window; else nil
Lisp_Object select_device(Lisp_Object device);
void set_selected_device_raw(Lisp_Object device);
void set_device_selected_frame_raw(device* d, Lisp_Object frame); // only records FRAME
// Another device with a selected frame, preferably not a stream; nil if there is none.
Lisp_Object find_other_device(device* d, bool on_same_console);
void delete_frames_without_minibuffer(device* d, bool from_io_error);
void apply_async_device_changes(); // call if async_device_change_count is not 0
// Calls FUNCTION, without garbage collection and quitting. An error becomes a warning if the selected frame can show
// one; otherwise, it ends the program.
void run_device_init_function(Lisp_Object function, Lisp_Object argument_or_nil);

template <class Function> void for_each_device(Function function)
{
    for (Lisp_Object c = console_list_value; is_cons(c); c = cdr_of(c))
        for (Lisp_Object d = as<console>(car_of(c))->device_list; is_cons(d); d = cdr_of(d))
            function(as<device>(car_of(d)));
}
