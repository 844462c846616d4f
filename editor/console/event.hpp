// What the editor is told by its user, its subprocesses, its timers and itself.
#pragma once

#include "core/object.hpp"

struct console;
struct window;

enum class event_type_code : int32_t {
    empty,
    key_press,
    button_press,
    button_release,
    pointer_motion,
    process,
    timeout,
    magic,
    magic_eval,
    eval,
    misc_user,
    dead,
};

enum key_modifier_bits : uint8_t {
    modifier_control = 1,
    modifier_meta = 2,
    modifier_super = 4,
    modifier_hyper = 8,
    modifier_alt = 16,
    modifier_shift = 32,
};

struct event {
    record_head head;
    Lisp_Object next; // in its chain, or in the list of dead events
    event_type_code type_code;
    Lisp_Object channel; // a console, frame or device, by the type; or nil
    uint32_t timestamp;  // milliseconds; 0 for terminals
    union {
        struct {
            Lisp_Object keysym; // a character, or the symbol of a function key
            uint8_t modifiers;
        } key;
        struct {
            int32_t button;
            uint8_t modifiers;
            int32_t x, y;
        } button;
        struct {
            int32_t x, y;
            uint8_t modifiers;
        } motion;
        struct {
            Lisp_Object process;
        } process;
        struct {
            int32_t timer_id, timeout_id;
            Lisp_Object function, object;
        } timeout;
        struct {
            Lisp_Object function, object;
        } eval, misc_user;
        // The function is native; a pointer of it fits in two words of any alignment.
        struct {
            uint32_t function[2];
            Lisp_Object object;
        } magic_eval;
        uint32_t magic_data[48]; // the window system's own record
    };
    static record_type_pair type;
};

extern Lisp_Object Vevent_resource; // dead events, to be used again

Lisp_Object make_event();
Lisp_Object deallocate_event(Lisp_Object event);
Lisp_Object copy_event(Lisp_Object source, Lisp_Object target_or_nil = {0});
void clear_event_record(event* e);
void free_event_chain(Lisp_Object chain);
void event_chain_append(Lisp_Object event, Lisp_Object* head, Lisp_Object* tail);
Lisp_Object event_chain_pop(Lisp_Object* head, Lisp_Object* tail);
void event_chain_append_chain(Lisp_Object chain, Lisp_Object* head, Lisp_Object* tail);
Lisp_Object event_chain_last(Lisp_Object chain);
int event_chain_length(Lisp_Object chain);
Lisp_Object event_chain_at(Lisp_Object chain, int n);
Lisp_Object event_chain_previous(Lisp_Object chain, Lisp_Object event);
Lisp_Object duplicate_event_chain(Lisp_Object chain);
Lisp_Object events_from_key_sequence(Lisp_Object sequence);
void event_from_sequence_element(Lisp_Object sequence, int index, Lisp_Object event);
void byte_to_key_event(int byte, event* e, console* c, bool use_console_meta);
int key_event_char_code(event* e, bool allow_extra_modifiers, bool allow_meta,
                        bool allow_non_ascii); // -1: none
bool command_event_type_p(const event* e);
Lisp_Object event_console_or_default(Lisp_Object event);
void format_event_description(char* buffer, event* e, bool brief); // 256 bytes

// What the pointer of a mouse event is over; the Lisp functions of these names.
Lisp_Object event_window(Lisp_Object event);
Lisp_Object event_point(Lisp_Object event);
Lisp_Object event_glyph_extent(Lisp_Object event);
Lisp_Object event_modeline_position(Lisp_Object event);
Lisp_Object event_over_modeline_p(Lisp_Object event);
Lisp_Object event_over_toolbar_p(Lisp_Object event);

inline event* as_event(Lisp_Object x)
{
    return as<event>(x);
}
