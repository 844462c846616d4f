// Where input comes from: one source is installed, of the terminal or of the X display. In batch
// mode there is none, and every operation that needs one refuses.
#pragma once

#include "core/object.hpp"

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
// Set by signal handlers and read by them.
extern volatile int event_source_reading;
extern volatile int fake_quit_char_pending;

// Each refuses when there is no source.
bool event_pending(bool user_only);
void backend_next_event(event* e);
void backend_magic_event(event* e);
void watch_console_input(console* c);
void unwatch_console_input(console* c);
void watch_process_output(process* p);
void unwatch_process_output(process* p);
void poll_for_quit();

// ---- Timeouts. ASYNC ones interrupt running Lisp code, the others arrive as events.

int schedule_timeout(int milliseconds, Lisp_Object function, Lisp_Object object,
                     int resignal_milliseconds, bool async);
void cancel_timeout(int id, bool async);
bool timeout_is_pending(int id, bool async);
// The timer with this low-level id is due: gives its function and object, arms it again when it
// repeats, and returns its id.
int take_due_timeout(int timer_id, Lisp_Object* function, Lisp_Object* object, bool async);

// ---- Timers of the terminal source and of the interval timer, the one due first at the front.

struct timer_node {
    int32_t id;
    int64_t seconds;
    int32_t microseconds;
    timer_node* next;
};

int timer_queue_insert(timer_node** queue, int64_t seconds, int microseconds);
void timer_queue_remove(timer_node** queue, int id);
bool timer_queue_earliest(timer_node* queue, int64_t* seconds, int* microseconds); // from now
int timer_queue_take_first(timer_node** queue);
