// The loop that reads keys and runs commands, and what its parts share.
#pragma once

#include "console/event.hpp"

struct command_builder;

// Runs until a throw. With CATCH_ERRORS, it reports errors and goes on; otherwise, an error ends it, too.
Lisp_Object run_command_loop(bool catch_errors);
void make_selected_buffer_current(); // the buffer of the selected window

// ---- Events that were read

struct event_queue {
    Lisp_Object head, tail;

    void append(Lisp_Object event) { event_chain_append(event, &head, &tail); }
    void append_chain(Lisp_Object chain) { event_chain_append_chain(chain, &head, &tail); }
    void put_back(Lisp_Object chain) // before all others
    {
        event_queue all{nil, nil};
        all.append_chain(chain);
        all.append_chain(head);
        *this = all;
    }
    Lisp_Object pop() { return event_chain_pop(&head, &tail); }
    void clear()
    {
        free_event_chain(head);
        head = tail = nil;
    }
};
extern event_queue deferred_event_queue; // events to be read before new ones
extern event_queue current_command_keys; // copies of the keys of the running command

Lisp_Object next_event(Lisp_Object event, Lisp_Object prompt);
Lisp_Object next_command_event(Lisp_Object event, Lisp_Object prompt);
Lisp_Object dispatch_event(Lisp_Object event);

// Call this after a filter, timeout or hook. If C-g was typed meanwhile but stopped nothing, it will be read as a key.
void read_late_quit_as_key();
void handle_event_between_keys(Lisp_Object event);

// ---- Variables

extern int echo_keystrokes;
extern Lisp_Object help_char, help_form, prefix_help_command, this_command, last_command;
extern Lisp_Object unread_command_events, unread_command_event;
extern Lisp_Object retry_undefined_key_binding_unshifted;
extern Lisp_Object pre_idle_hook;
void run_pre_idle_hook();

// ---- What the user typed (typed_events.cpp)

// Records a key, a button or a menu choice. FRESH: it was not read before.
void note_user_event(Lisp_Object event, bool fresh);
// Copies EVENT into the record that VARIABLE holds. COMPLAINT is the error message if Lisp code has deallocated
// that record.
void keep_event(Lisp_Object* variable, Lisp_Object event, const char* complaint);

// ---- Keyboard macros (keyboard_macro.cpp)

extern Lisp_Object executing_kbd_macro; // nil, or the string or vector that is being executed
// Adds EVENT to the macro that is being defined on C, if any, unless a macro is being executed.
void kbd_macro_record_event(Lisp_Object event, console* c);
void stop_defining_kbd_macro(console* c);
void kbd_macro_next_event(Lisp_Object event);
Lisp_Object execute_kbd_macro(Lisp_Object macro, Lisp_Object count);

// ---- Parts of start-up steps

void create_timeout_lists();
void define_timeout_primitives();
void define_key_sequence_primitives();
void define_key_sequence_variables();
void define_typed_event_primitives();
void define_typed_event_variables();
void define_focus_symbols();
void define_dispatch_primitives();
void define_dispatch_variables();
void define_waiting_primitives();
