// The loop that reads keys and runs commands, and what its parts share.
#pragma once

#include "console/event.hpp"

struct command_builder;

// Returns only by a throw. Errors are reported and the loop goes on, unless the caller wants them
// itself.
Lisp_Object run_command_loop(bool catch_errors);
void make_selected_buffer_current(); // the one whose text commands are for

// ---- Events that were read

struct event_queue {
    Lisp_Object head, tail;

    void append(Lisp_Object event) { event_chain_append(event, &head, &tail); }
    void append_chain(Lisp_Object chain) { event_chain_append_chain(chain, &head, &tail); }
    Lisp_Object pop() { return event_chain_pop(&head, &tail); }
    void clear()
    {
        free_event_chain(head);
        head = tail = nil;
    }
};
extern event_queue deferred_event_queue; // to be read again: they came while something else waited
extern event_queue current_command_keys; // copies of those that the running command was called by

Lisp_Object next_event(Lisp_Object event, Lisp_Object prompt);
Lisp_Object next_command_event(Lisp_Object event, Lisp_Object prompt);
Lisp_Object dispatch_event(Lisp_Object event);
Lisp_Object discard_input();

// The user does not know that a filter, a timer or a hook is at work between two keys. When he quits meanwhile,
// that is for what he is asked, and is read there as a key.
void read_quit_character_again(); // it has ended such a program
void handle_event_between_keys(Lisp_Object event);
void handle_event_while_key_is_awaited(Lisp_Object event); // at the selected console

// Where the user is, while something happens at another console. The values want protection from the collector.
struct selected_place {
    Lisp_Object console, window, buffer;
};
selected_place current_place();
void return_from_other_console(const selected_place& place);

// ---- Variables

extern int echo_keystrokes;
extern Lisp_Object help_char, help_form, prefix_help_command, this_command, last_command;
extern Lisp_Object unread_command_events, unread_command_event;
extern Lisp_Object retry_undefined_key_binding_unshifted;
extern Lisp_Object pre_idle_hook;
void run_pre_idle_hook_when_idle();

// ---- What the user typed (typed_events.cpp)

// A key, button or choice that was read. FRESH: for the first time.
void note_user_event(Lisp_Object event, bool fresh);
// Auto-save now if that was due when a letter was ended.
void auto_save_behind_letter();
// VARIABLE keeps one event record, which is overwritten; COMPLAINT is the error when somebody gave
// it back.
void keep_event(Lisp_Object* variable, Lisp_Object event, const char* complaint);

// ---- Keyboard macros (keyboard_macro.cpp)

extern Lisp_Object executing_kbd_macro; // nil, or the string or vector that is being executed
void kbd_macro_record_event(Lisp_Object event, console* c); // if C is defining one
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
