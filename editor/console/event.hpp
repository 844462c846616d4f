// Events: input of the user, output of subprocesses, timeouts, and calls that the editor has queued.
#pragma once

#include "core/define.hpp"

struct console;
struct window;

enum class event_type_code : int16_t {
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

constexpr int event_types = int(event_type_code::dead) + 1;

struct event {
    record_head head;
    Lisp_Object next; // in its chain, or in the list of deallocated events
    event_type_code type_code;
    Lisp_Object channel; // the console, frame or window that it came from, or nil
    uint32_t timestamp;  // milliseconds; 0 for terminals
    union {
        struct {
            Lisp_Object keysym; // a character, or the symbol of a function key
            uint8_t modifiers;
            // The key that replaces `keysym' after a prefix key, or always if `x-latin-letters-wanted' is set. For
            // example, C-x and then the Russian letter on the F key mean C-x f. Two values are special: 0 means that
            // `keysym' stays, and nil means that the event is dropped. A letter of two bytes makes two events: the
            // first has nil here, the second has the Latin letter.
            Lisp_Object command_keysym;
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
        struct {
            uint32_t function; // the address of a native function; the editor's code is below 4 GB
            Lisp_Object object;
        } magic_eval;
        // Data for the window system's handler. Terminals use only the first byte.
        uint32_t magic_data[24];
    };
    static record_type_pair type;
};

extern Lisp_Object Vevent_resource; // deallocated events, for reuse

inline event* as_event(Lisp_Object x)
{
    return as<event>(x);
}
Lisp_Object make_event();
Lisp_Object deallocate_event(Lisp_Object event); // the record is reused: nothing may refer to it
Lisp_Object copy_event(Lisp_Object source, Lisp_Object target_or_nil);
inline Lisp_Object copy_event(Lisp_Object source)
{
    return copy_event(source, nil);
}
Lisp_Object ensure_live_event(Lisp_Object event); // signals an error for anything else
void clear_event_record(event* e);

// ---- Chains

void free_event_chain(Lisp_Object chain);
void event_chain_append(Lisp_Object event, Lisp_Object* head, Lisp_Object* tail);
Lisp_Object event_chain_pop(Lisp_Object* head, Lisp_Object* tail);
void event_chain_append_chain(Lisp_Object chain, Lisp_Object* head, Lisp_Object* tail);
Lisp_Object event_chain_last(Lisp_Object chain);
int event_chain_length(Lisp_Object chain);
Lisp_Object event_chain_at(Lisp_Object chain, int n);
Lisp_Object event_chain_previous(Lisp_Object chain, Lisp_Object event);
Lisp_Object duplicate_event_chain(Lisp_Object chain);

// ---- Keys and characters

Lisp_Object events_from_key_sequence(Lisp_Object sequence);
void event_from_sequence_element(Lisp_Object sequence, int index, Lisp_Object event);
Lisp_Object event_to_character(Lisp_Object event, Lisp_Object allow_extra_modifiers,
                               Lisp_Object allow_meta, Lisp_Object allow_non_ascii);
void byte_to_key_event(int byte, event* e, console* c, bool use_console_meta);
int key_event_char_code(const event* e, bool allow_extra_modifiers, bool allow_meta,
                        bool allow_non_ascii); // -1: none
bool command_event_type_p(const event* e);
bool is_live_command_event(Lisp_Object x);
Lisp_Object event_console_or_default(Lisp_Object event);
void format_event_description(char* buffer, const event* e, bool brief); // BUFFER has 256 bytes

// ---- Mouse events

Lisp_Object event_window(Lisp_Object event);
Lisp_Object event_point(Lisp_Object event);
Lisp_Object event_glyph_extent(Lisp_Object event);
Lisp_Object event_modeline_position(Lisp_Object event);
Lisp_Object event_over_modeline_p(Lisp_Object event);
Lisp_Object event_over_toolbar_p(Lisp_Object event);

bool event_pixel_position(const event* e, int* x, int* y, bool relative_to_window);

// ---- The window system's part

// Returns the window system's name for the type of E, or null if there is none.
// The pointer itself is null in an editor built without a window system.
extern const char* (*magic_event_type_name)(const event* e);

// ---- What the modules of events share

struct event_symbols {
    symbol_global eventp{"eventp"}, event_live_p{"event-live-p"},
        key_press_event_p{"key-press-event-p"}, button_event_p{"button-event-p"},
        mouse_event_p{"mouse-event-p"}, process_event_p{"process-event-p"}, key_press{"key-press"},
        button_press{"button-press"}, button_release{"button-release"}, misc_user{"misc-user"},
        ascii_character{"ascii-character"};
    symbol_global backspace{"backspace"}, tab{"tab"}, linefeed{"linefeed"}, return_{"return"},
        escape{"escape"}, space{"space"}, delete_{"delete"};
};
extern constinit event_symbols event_symbol;

// The keys that stand for control characters and the blank.
struct named_key {
    const symbol_global& keysym;
    const char* brief_name;
    int character;
};
extern const named_key named_keys[7];

void define_event_key_primitives();
void define_event_key_variables();
void define_event_accessors();
