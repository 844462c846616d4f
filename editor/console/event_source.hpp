// The event source: the functions that wait for input. One event source handles only terminals, the other also X
// displays. In batch mode there is none.
#pragma once

#include "core/services.hpp"

#include <sys/select.h>

struct console;
struct event;
struct process;

struct event_source_ops {
    bool (*es_input_pending_op)(bool user_only);
    void (*es_next_event_op)(event* e); // blocks; a byte in the signal-event pipe wakes it
    void (*es_magic_event_op)(event* e);
    int (*es_add_timer_op)(int64_t seconds, int microseconds); // a time since 1970, not a delay
    void (*es_remove_timer_op)(int id);
    void (*es_watch_console_op)(console* c);
    void (*es_unwatch_console_op)(console* c);
    void (*es_watch_process_op)(process* p);
    void (*es_unwatch_process_op)(process* p);
    void (*es_poll_quit_op)();
};

extern event_source_ops* current_event_source;
event_source_ops& event_source_or_error(const char* batch_text);

// core/services.hpp declares more functions of the event source, which lower layers call.
bool backend_input_pending(bool user_only);
void backend_next_event(event* e);
void backend_magic_event(event* e);
bool is_quit_character(event* e);
void watch_console_input(console* c);
void unwatch_console_input(console* c);

// ---- Timeouts. ASYNC ones interrupt running Lisp code, the others arrive as events.

int schedule_timeout(int64_t milliseconds, int64_t resignal_milliseconds, Lisp_Object function,
                     Lisp_Object object, bool async);
void cancel_timeout(int id, bool async);
bool timeout_pending_p(int id, bool async);
// Call this when the timer TIMER_ID has expired. Returns the id of its timeout, and stores the timeout's FUNCTION and
// OBJECT. If the timeout repeats, schedules it again.
int take_due_timeout(int timer_id, bool async, Lisp_Object* function, Lisp_Object* object);
// Calls FUNCTION with OBJECT. An error becomes a warning, and cancels the timeout.
void run_timeout(int id, Lisp_Object function, Lisp_Object object, bool async);
// SECONDS in milliseconds. Signals an error for impossible values.
int64_t timeout_milliseconds(Lisp_Object seconds, bool zero_allowed);

// ---- Events that are to be read later (next_event.cpp)

Lisp_Object queue_magic_eval_event(void (*function)(Lisp_Object), Lisp_Object object);
Lisp_Object queue_misc_user_event(Lisp_Object channel, Lisp_Object function, Lisp_Object object);
bool command_event_is_queued();
bool user_input_pending(); // queued input counts too

// ---- Reading and acting (next_event.cpp, dispatch_event.cpp, focus.cpp)

void next_event_from_source(Lisp_Object event, bool allow_queued);
void handle_internal_event(Lisp_Object event);
void apply_keyboard_translate_table(event* e);
// CHANGE is (FRAME DEVICE . FOCUSED).
void apply_focus_change(Lisp_Object change); // redraws the text cursors
// Selects FRAME if it got the focus. Call this after all earlier events: keys typed before the change belong to the
// old frame.
void apply_focus_change_deferred(Lisp_Object change);

// ---- Waiting (waiting.cpp)

Lisp_Object sit_for(Lisp_Object seconds, Lisp_Object nodisplay); // t if the whole time passed
void wait_until_condition(bool (*predicate)(void* argument), void* argument);

// ---- Descriptors that every event source watches (descriptor_input.cpp)

extern struct input_descriptor_masks {
    fd_set mask_all_input;  // with the signal-event pipe
    fd_set mask_non_signal; // without it
    fd_set mask_console, mask_process;
} input_descriptor_masks;

void empty_signal_event_pipe();
int signal_event_pipe_read_end();
// These four return the descriptor.
int fd_masks_add_console(console* c);
int fd_masks_remove_console(console* c);
int fd_masks_add_process(process* p);
int fd_masks_remove_process(process* p);
int select_input_descriptors(fd_set mask); // how many can be read now
bool has_input(int descriptor);

// ---- Terminals (tty_input.cpp)

// Reads a key or a pasted text. Returns false if there is none.
bool read_key_event_from_fd(event* e, console* c);
// Whether some terminal's input was read but not handled yet. `select' does not report that.
bool tty_key_is_read();
bool take_read_tty_key(event* e);
// Sets `quit-flag' if the quit character was typed on C. The keys before it are queued.
void look_for_quit_on_terminal(console* c);
void forget_typed_keys(console* c);
