// Where input comes from: one source is installed, of the terminal or of the X display. In batch
// mode there is none, and every operation that needs one refuses.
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
    int (*es_add_timer_op)(int64_t seconds, int microseconds); // an absolute time of day
    void (*es_remove_timer_op)(int id);
    void (*es_watch_console_op)(console* c);
    void (*es_unwatch_console_op)(console* c);
    void (*es_watch_process_op)(process* p);
    void (*es_unwatch_process_op)(process* p);
    void (*es_poll_quit_op)();
};

extern event_source_ops* current_event_source;
extern Lisp_Object quitting_console; // where the quit character was typed that was read last
event_source_ops& event_source_or_error(const char* batch_text);

// event_source_reading, fake_quit_char_pending, backend_poll_quit, watch_process_output,
// unwatch_process_output, poke_signal_event_pipe and run_async_timeout are in core/services.hpp.
bool backend_input_pending(bool user_only);
void backend_next_event(event* e);
void backend_magic_event(event* e);
bool is_quit_character(event* e);
bool command_has_just_begun(); // the last event came a moment ago
void watch_console_input(console* c);
void unwatch_console_input(console* c);

// ---- Timeouts. ASYNC ones interrupt running Lisp code, the others arrive as events.

int schedule_timeout(int64_t milliseconds, int64_t resignal_milliseconds, Lisp_Object function,
                     Lisp_Object object, bool async);
void cancel_timeout(int id, bool async);
bool timeout_pending_p(int id, bool async);
// The timer with this low-level id is due: gives its function and object, arms it again when it
// repeats, and returns its id.
int take_due_timeout(int timer_id, bool async, Lisp_Object* function, Lisp_Object* object);
// Calls the function of a timeout that has fired. An error in it is not one of whoever waits for the
// user or for something else: it becomes a warning.
void run_timeout(int id, Lisp_Object function, Lisp_Object object);
// SECONDS as milliseconds; an error for what no timeout can be.
int64_t timeout_milliseconds(Lisp_Object seconds, bool zero_allowed);

// ---- Events that are to be read later (next_event.cpp)

Lisp_Object queue_magic_eval_event(void (*function)(Lisp_Object), Lisp_Object object);
Lisp_Object queue_misc_user_event(Lisp_Object channel, Lisp_Object function, Lisp_Object object);
bool user_input_pending(); // there, or among the events that Lisp or a wait has put back

// ---- Reading and acting (next_event.cpp, dispatch_event.cpp)

void next_event_from_source(Lisp_Object event, bool allow_queued);
void handle_internal_event(Lisp_Object event);
void apply_keyboard_translate_table(event* e);
// CHANGE is (FRAME DEVICE . FOCUSED). The first is for the moment when the window system tells it,
// the second for the moment when the events before it were acted on.
void apply_focus_change(Lisp_Object change);
void apply_focus_change_deferred(Lisp_Object change);

// ---- Waiting (waiting.cpp)

Lisp_Object sit_for(Lisp_Object seconds, Lisp_Object nodisplay); // t: nobody typed
void wait_until_condition(bool (*predicate)(void* argument), void* argument);

// ---- What both sources read (descriptor_input.cpp)

extern struct input_descriptor_masks {
    fd_set mask_all_input;  // with the signal-event pipe
    fd_set mask_non_signal; // without it
    fd_set mask_console, mask_process;
} input_descriptor_masks;

void empty_signal_event_pipe();
int signal_event_pipe_read_end();
int fd_masks_add_console(console* c); // these return the descriptor
int fd_masks_remove_console(console* c);
int fd_masks_add_process(process* p);
int fd_masks_remove_process(process* p);
int select_input_descriptors(fd_set mask); // how many can be read now
bool has_input(int descriptor);

// ---- Terminals (tty_input.cpp)

// A key, or a pasted text. False when there is none yet, and at the end of the input; the console is then
// deleted by the command loop.
bool read_key_event_from_fd(event* e, console* c, int descriptor);
// A key of any terminal that was read with others: no descriptor tells of it.
bool tty_key_is_read();
bool take_read_tty_key(event* e);
// Sets the quit flag if the quit character was typed there while Lisp code goes on and on. The other keys are queued,
// and that one, too, unless the command is of who typed it.
void look_for_quit_on_terminal(console* c);
// The quit character has come from the controlling terminal: false if it stands in a text that is pasted.
bool quit_character_is_typed();
