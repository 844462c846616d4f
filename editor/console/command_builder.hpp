// The key sequence that is being typed on a console, and its echo.
#pragma once

#include "console/event.hpp"

#include <string_view>

struct console;

struct command_builder : lcrecord_head {
    Lisp_Object console;
    Lisp_Object reserved;
    Lisp_Object key_events, last_event; // the first and the last event of the sequence
    // If the sequence is undefined, the events after this one are read again.
    Lisp_Object translation_restart_event;
    // From these events on, `function-key-map' and `key-translation-map' may replace keys.
    Lisp_Object function_key_start, key_translation_start;
    char* echo_buffer;
    int32_t echo_buffer_size;
    int32_t echo_position; // -1: the next key clears the echo area
    int32_t undo_countdown;
    static record_type_pair type;
};

Lisp_Object new_command_builder(Lisp_Object console);
void reset_command_builder(console* c, bool clear_echo_area);
void forget_key_sequence(command_builder* builder); // also frees its events
// Moves the events of the sequence into a vector.
Lisp_Object take_key_sequence(command_builder* builder);

// Adds a copy of EVENT. Returns the keymap of a prefix, the command of a complete sequence, (FUNCTION . OBJECT) for a
// menu choice, or nil for an undefined sequence.
Lisp_Object command_builder_add_event(command_builder* builder, Lisp_Object event,
                                      bool allow_misc_user);
Lisp_Object lookup_builder_sequence(command_builder* builder, bool allow_misc_user);

void echo_key(command_builder* builder, event* e);
bool set_echo_text(command_builder* builder, int position, std::string_view text); // false: no room
void show_echo_text(command_builder* builder);
bool keys_may_be_echoed(); // echoing is on, and nothing else is in the echo area
void echo_keys_after_pause(command_builder* builder);

// Whether EVENT is the second or a later byte of a letter. There is an event for each byte.
bool key_continues_letter(Lisp_Object event_or_nil);

// Adds an undo boundary before COMMAND. In a run of typed characters, only every 21st one gets a boundary.
void undo_boundary_before_command(command_builder* builder, Lisp_Object command);
