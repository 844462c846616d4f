// A console: a keyboard and the devices that are used with it.
#pragma once

#include "console/console_type.hpp"

// Some of these slots are Lisp variables (console_variables.cpp).
struct console_slots {
    Lisp_Object name;
    Lisp_Object connection, canonical_connection;
    Lisp_Object device_list; // oldest first
    Lisp_Object selected_device;
    Lisp_Object last_nonminibuf_frame;
    Lisp_Object overriding_terminal_local_map, prefix_arg;
    Lisp_Object command_builder;
    Lisp_Object defining_kbd_macro, kbd_macro_events, last_kbd_macro;
    Lisp_Object default_minibuffer_frame, function_key_map;
};

struct console : lcrecord_head, console_slots {
    console_type_ops* ops;
    void* data; // of the console's kind
    int32_t quit_char;
    int32_t local_flags;         // has a bit for each slot that no longer follows the default
    int32_t kbd_macro_fill;      // events recorded so far
    int32_t kbd_macro_committed; // events of completed commands
    bool input_watched;
    static record_type_pair type;

    bool live() const { return ops != &dead_console_type; }
};

extern Lisp_Object console_list_value;     // oldest first
extern Lisp_Object selected_console_value; // nil while there is none

template <class Function> void for_each_console(Function function)
{
    for (Lisp_Object c = console_list_value; is_cons(c); c = cdr_of(c))
        function(as<console>(car_of(c)));
}

Lisp_Object find_or_make_console(Lisp_Object name, Lisp_Object type, Lisp_Object connection,
                                 Lisp_Object props);
void remove_console(console* c, bool force, bool skip_only_frame_check, bool from_io_error);
Lisp_Object console_io_error_delete(Lisp_Object console);
// The console of a console, device or frame; nil means the selected one.
console* resolve_console_arg(Lisp_Object object);
void set_selected_console_raw(Lisp_Object console); // CONSOLE may be nil
void set_console_last_nonminibuf_frame(console* c, Lisp_Object frame);
// The console of a console, device, frame or window; nil for other objects.
Lisp_Object cdfw_console(Lisp_Object object);
Lisp_Object select_console(Lisp_Object console);
int console_input_descriptor(const console* c); // -1: this kind of console has none
