// The key sequence that a console's user is typing, and what shows of it in the echo area.
#pragma once

#include "console/event.hpp"

#include <string_view>

struct console;

struct command_builder : lcrecord_head {
    Lisp_Object console;
    Lisp_Object reserved;
    Lisp_Object key_events, last_event; // the chain of the sequence
    // While keys are translated: where a function key may begin, and where to go on.
    Lisp_Object translation_restart_event, function_key_start, key_translation_start;
    char* echo_buffer;
    int32_t echo_buffer_size;
    int32_t echo_position; // -1: clear the echo area before the next key shows
    int32_t undo_countdown;
    static record_type_pair type;
};

Lisp_Object new_command_builder(Lisp_Object console);
void reset_command_builder(console* c, bool clear_echo_area);
void forget_key_sequence(command_builder* builder); // and give its events back
// As a vector of the events themselves, not copies: they leave the builder.
Lisp_Object take_key_sequence(command_builder* builder);

// Adds a copy of the event. The result is a keymap while the sequence is a prefix, the command that
// it runs (for a choice in a menu (FUNCTION . OBJECT)), or nil when it is undefined.
Lisp_Object command_builder_add_event(command_builder* builder, Lisp_Object event,
                                      bool allow_misc_user);
Lisp_Object lookup_builder_sequence(command_builder* builder, bool allow_misc_user);

void echo_key(command_builder* builder, event* e);
bool set_echo_text(command_builder* builder, int position, std::string_view text); // false: no room
void show_echo_text(command_builder* builder);
bool keys_may_be_echoed(); // nothing else is in the echo area
void echo_keys_after_pause(command_builder* builder);

// Whether EVENT is a key that has a later byte of a letter.
bool key_continues_letter(Lisp_Object event);
// An undo boundary before the command, unless one more character joins a run of typed ones.
void undo_boundary_before_command(command_builder* builder, Lisp_Object command);
