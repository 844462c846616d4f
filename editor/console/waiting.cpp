// Waiting for some time, for the output of processes, or for a condition. Timeouts, processes and the display are
// served meanwhile; what the user types is queued for the command loop.

#include "console/command_loop.hpp"
#include "console/event_source.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "system/process.hpp"
#include "text/buffer.hpp"
#include "text/undo.hpp"

static bool nested_wait_flag;

static Lisp_Object disable_timeout_unwind(Lisp_Object id)
{
    nested_wait_flag = false;
    if (id != nil)
        cancel_timeout(unbox_int(id), false);
    return nil;
}

// If this reads the quit character, it sets quit_flag, and the next quit_check() signals `quit'.
static void read_event(Lisp_Object event)
{
    notify_process_status_changes();
    quit_check();
    next_event_from_source(event, false);
}

static void leave_for_later(Lisp_Object event)
{
    if (quit_flag == nil)
        deferred_event_queue.append(copy_event(event));
}

static void handle_or_leave(Lisp_Object event)
{
    const struct event* e = as_event(event);
    if (command_event_type_p(e) || e->type_code == event_type_code::eval ||
        e->type_code == event_type_code::magic_eval)
        leave_for_later(event);
    else
        handle_internal_event(event);
}

static void redisplay_when_idle(Lisp_Object nodisplay)
{
    if (nodisplay != nil || user_input_pending())
        return;
    if (pre_idle_hook != nil && !backend_input_pending(false))
        run_pre_idle_hook();
    run_redisplay();
}

Lisp_Object sit_for(Lisp_Object seconds, Lisp_Object nodisplay)
{
    int64_t wait = timeout_milliseconds(seconds, true);
    if (unread_command_events != nil || unread_command_event != nil || command_event_is_queued() ||
        noninteractive || executing_kbd_macro != nil)
        return nil;
    if (nested_wait_flag) {
        redisplay_when_idle(nodisplay);
        return nil;
    }
    Lisp_Object event = make_event();
    gc_protect guard(event);
    int depth = binding_depth();
    int id = schedule_timeout(wait, 0, nil, nil, false);
    push_unwind_handler(disable_timeout_unwind, box_int(id));
    nested_wait_flag = true;
    Lisp_Object result = nil;
    // A request to close a window also ends the wait, because it queues a command event.
    while (!command_event_is_queued()) {
        redisplay_when_idle(nodisplay);
        if (!timeout_pending_p(id, false)) {
            result = t;
            break;
        }
        read_event(event);
        if (command_event_type_p(as_event(event))) {
            if (is_quit_character(as_event(event)))
                quit_check();
            deferred_event_queue.append(copy_event(event));
        } else if (as_event(event)->type_code == event_type_code::eval) {
            leave_for_later(event);
        } else {
            handle_internal_event(event);
        }
    }
    unwind_to_depth(depth);
    deallocate_event(event);
    return result;
}

// (sit-for SECONDS &optional NODISPLAY)
// Redisplay, then wait SECONDS seconds or until the user types something.
// SECONDS may be a float. Return t if the time passed, nil if there is input.
// With NODISPLAY, don't redisplay. During another wait, return nil without
// waiting. During a keyboard macro and in batch mode, do nothing and return nil.
static Lisp_Object sit_for_program(Lisp_Object seconds, Lisp_Object nodisplay)
{
    int depth = binding_depth();
    // The function of a timeout may select another buffer.
    push_unwind_handler(set_buffer_if_live, current_buffer());
    return unwind_to_depth(depth, sit_for(seconds, nodisplay));
}

// (sleep-for SECONDS)
// Wait SECONDS seconds, even if the user types something.
// Only C-g ends the wait early. SECONDS may be a float.
static Lisp_Object sleep_for(Lisp_Object seconds)
{
    int64_t wait = timeout_milliseconds(seconds, true);
    Lisp_Object event = make_event();
    gc_protect guard(event);
    int depth = binding_depth();
    push_unwind_handler(set_buffer_if_live, current_buffer());
    int id = schedule_timeout(wait, 0, nil, nil, false);
    push_unwind_handler(disable_timeout_unwind, box_int(id));
    nested_wait_flag = true;
    while (timeout_pending_p(id, false)) {
        read_event(event);
        handle_or_leave(event);
    }
    unwind_to_depth(depth);
    return deallocate_event(event);
}

// Whether there may be more output or another status. A process that has closed its output can still end.
static bool may_report_more(const process* p)
{
    return p->output_watched ||
           (!network_process_p(p) && p->filter != t && p->status == process_symbols.run);
}

// (accept-process-output &optional PROCESS TIMEOUT-SECS TIMEOUT-MSECS)
// Wait until there is output of PROCESS, or of any process when that is nil.
// The process's filter or buffer gets the output. The two times add up to the
// longest wait. If both are nil or 0, the wait for PROCESS has no limit, and
// without PROCESS there is no wait. The end of the process or another change of
// its status ends the waiting too. Return t if there was output.
static Lisp_Object accept_process_output(Lisp_Object process, Lisp_Object seconds,
                                         Lisp_Object milliseconds)
{
    if (process != nil && !is<struct process>(process))
        signal_wrong_type(intern_zstring("processp"), process);
    int64_t wait = seconds == nil ? 0 : timeout_milliseconds(seconds, true);
    if (milliseconds != nil) {
        check_natnum(milliseconds);
        wait += unbox_int(milliseconds);
    }
    Lisp_Object buffer = current_buffer(), event = make_event();
    gc_protect guard(buffer, event, process);
    int depth = binding_depth();
    Lisp_Object id = wait == 0 ? nil : box_int(schedule_timeout(wait, 0, nil, nil, false));
    push_unwind_handler(disable_timeout_unwind, id);
    bind_change_author(change_author::awaited_program);
    nested_wait_flag = true;
    const auto* p = process == nil ? nullptr : as<struct process>(process);
    const uint32_t& pieces = p ? p->pieces_read : pieces_read;
    uint32_t pieces_before = pieces;
    Lisp_Object status_before = p ? p->status : nil;
    for (;;) {
        bool any_changed = notify_process_status_changes();
        if (pieces != pieces_before || (p ? p->status != status_before : any_changed))
            break;
        if (id != nil ? !timeout_pending_p(unbox_int(id), false)
            : p       ? !may_report_more(p)
                      : !backend_input_pending(false))
            break;
        quit_check();
        next_event_from_source(event, false);
        handle_or_leave(event);
    }
    unwind_to_depth(depth);
    deallocate_event(event);
    set_buffer_if_live(buffer);
    return box_bool(pieces != pieces_before);
}

void wait_until_condition(bool (*predicate)(void* argument), void* argument)
{
    Lisp_Object event = make_event();
    gc_protect guard(event);
    while (!predicate(argument)) {
        read_event(event);
        handle_or_leave(event);
    }
    deallocate_event(event);
}

constinit primitive waiting_primitives[] = {
    {"sit-for", sit_for_program, required(1)},
    {"sleep-for", sleep_for},
    {"accept-process-output", accept_process_output, required(0)},
};

void define_waiting_primitives()
{
    define_primitives(waiting_primitives);
}
