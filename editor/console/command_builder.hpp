// The key sequence that a console's user is typing, and what shows of it in the echo area.
#pragma once

#include "core/object.hpp"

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
void reset_command_builder(command_builder* builder, bool clear_echo_area);
