// The connection to an X display, and its errors.
#pragma once

#include "x11/x_records.hpp"

#include <span>

extern console_type_ops x_console_ops;
extern Lisp_Object default_x_device;    // the one opened first, or nil
extern Lisp_Object x_initial_argv_list; // command-line arguments for the X toolkit
extern Lisp_Object x_quill_application_class;

// The frame widget copies its size resources into specifiers, and the toolbar and scrollbar code
// copies specifiers into these resources. Each adds 1 to its counter while it works, so that the
// other does not copy the sizes back.
extern int frame_resource_setting_depth, frame_specifier_change_depth;
class x_nested {
    int& depth;

public:
    explicit x_nested(int& depth) : depth(depth) { ++depth; }
    ~x_nested() { --depth; }
    x_nested(const x_nested&) = delete;
    x_nested& operator=(const x_nested&) = delete;
};

device* find_x_device(const Display* display);   // null: the display has none
device* x_device_from_display(Display* display); // ends the program for an unknown display
device* resolve_x_device(Lisp_Object device);    // nil: the selected one
Display* resolve_x_display(Lisp_Object device);
const char* x_application_class();
const char* program_name();            // `invocation-name', or "tessel" if that is no string
void suppress_early_error_backtrace(); // call before signalling an error that needs no backtrace
template <class Function> void for_each_x_device(Function function)
{
    for_each_device([&](device* d) {
        if (is_x_device(d))
            function(d);
    });
}

struct x_named_atom {
    const char* name;
    Atom& atom;
};
// Interns all atoms in one request, because each round trip to a remote display takes time.
void x_intern_atoms(Display* display, std::span<const x_named_atom> table);

// While this object exists, errors of requests to DISPLAY are recorded, not reported. Only one such
// object can exist at a time.
class x_error_capture {
    Display* display; // null after the capture ended

public:
    explicit x_error_capture(Display* display);
    ~x_error_capture();
    x_error_capture(const x_error_capture&) = delete;
    x_error_capture& operator=(const x_error_capture&) = delete;

    bool failed(); // ends the capture
    // Ends the capture. Signals an error if a request has failed.
    void signal_failure(const char* message, Lisp_Object data);
};

int x_protocol_error_handler(Display* display, XErrorEvent* error);
