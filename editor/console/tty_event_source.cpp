// The event source without a window system. One `select' waits for keyboards, processes, the pipe of the signal
// handlers and the next timer.

#include "console/console.hpp"
#include "console/event.hpp"
#include "console/event_source.hpp"
#include "console/start_up_steps.hpp"
#include "console/tty_console.hpp"
#include "core/errors.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "system/process.hpp"
#include "system/timer_queue.hpp"

#include <utility>

static timer_node* tty_timer_queue;

static bool tty_input_pending(bool user_only)
{
    timeval left;
    if (!user_only && timer_queue_time_left(tty_timer_queue, &left) && !timerisset(&left))
        return true;
    const auto& masks = input_descriptor_masks;
    return select_input_descriptors(user_only ? masks.mask_console : masks.mask_non_signal) > 0;
}

static console* console_reading(int descriptor)
{
    for (Lisp_Object rest = console_list_value; is_cons(rest); rest = cdr_of(rest)) {
        console* c = as<console>(car_of(rest));
        if (c->input_watched && console_input_descriptor(c) == descriptor)
            return c;
    }
    return nullptr;
}

static bool read_key(event* e, const fd_set& ready)
{
    for (int descriptor = 0; descriptor < MAXDESC; ++descriptor)
        if (FD_ISSET(descriptor, &ready) &&
            FD_ISSET(descriptor, &input_descriptor_masks.mask_console))
            if (console* c = console_reading(descriptor); c && read_key_event_from_fd(e, c))
                return true;
    return false;
}

static bool timer_was_last; // true after a timer event: then it is the turn of the processes

static void take_first_timer(event* e)
{
    timer_was_last = true;
    e->type_code = event_type_code::timeout;
    e->timeout = {timer_queue_pop(&tty_timer_queue), 0, nil, nil};
}

static bool take_due_timer(event* e)
{
    timeval left;
    if (!timer_queue_time_left(tty_timer_queue, &left) || timerisset(&left))
        return false;
    take_first_timer(e);
    return true;
}

static bool take_process_event(event* e, const fd_set& ready)
{
    for (int descriptor = 0; descriptor < MAXDESC; ++descriptor)
        if (FD_ISSET(descriptor, &ready) &&
            FD_ISSET(descriptor, &input_descriptor_masks.mask_process)) {
            Lisp_Object p = descriptor_process(descriptor);
            lisp_assert(p != nil);
            e->type_code = event_type_code::process;
            e->process.process = p;
            return true;
        }
    return false;
}

static void tty_next_event(event* e)
{
    for (;;) {
        fd_set ready = input_descriptor_masks.mask_all_input;
        timeval left;
        bool is_limited = timer_queue_time_left(tty_timer_queue, &left);
        int count = select(MAXDESC, &ready, nullptr, nullptr, is_limited ? &left : nullptr);
        if (count < 0)
            continue;
        if (count == 0) {
            take_first_timer(e);
            return;
        }
        // Timers and processes take turns, since either may always be ready.
        if (read_key(e, ready) ||
            (std::exchange(timer_was_last, false) && take_process_event(e, ready)) ||
            take_due_timer(e) || take_process_event(e, ready))
            return;
        // A signal ended the wait, or a terminal may be gone. Return an event that does nothing, so that the
        // command loop can react.
        empty_signal_event_pipe();
        e->type_code = event_type_code::eval;
        e->eval = {intern_zstring("identity"), nil};
        return;
    }
}

// The controlling terminal is left out: there, the quit character raises a signal.
static void look_for_quit()
{
    for_each_console([](console* c) {
        if (is_tty_console(c) && c->input_watched && to_lisp(c) != controlling_terminal_console)
            look_for_quit_on_terminal(c);
    });
}

static int add_timer(int64_t seconds, int microseconds)
{
    return timer_queue_insert(&tty_timer_queue, seconds, microseconds);
}
static void remove_timer(int id)
{
    timer_queue_remove(&tty_timer_queue, id);
}

static constinit event_source_ops tty_event_source{
    .es_input_pending_op = tty_input_pending,
    .es_next_event_op = tty_next_event,
    .es_magic_event_op = [](event*) {},
    .es_add_timer_op = add_timer,
    .es_remove_timer_op = remove_timer,
    .es_watch_console_op = [](console* c) { fd_masks_add_console(c); },
    .es_unwatch_console_op = [](console* c) { fd_masks_remove_console(c); },
    .es_watch_process_op = [](process* p) { fd_masks_add_process(p); },
    .es_unwatch_process_op = [](process* p) { fd_masks_remove_process(p); },
    .es_poll_quit_op = look_for_quit,
};

void tty_event_source_install()
{
    current_event_source = initialized && !noninteractive ? &tty_event_source : nullptr;
}
