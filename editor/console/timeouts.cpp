// Functions that are called after some time: by the command loop, or, for asynchronous timeouts, while other Lisp code
// runs.

#include "console/command_loop.hpp"
#include "console/event_source.hpp"
#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/floats.hpp"
#include "core/quit.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/opaque.hpp"
#include "system/signals.hpp"
#include "system/timer_queue.hpp"
#include "text/excursions.hpp"
#include "text/match_data.hpp"
#include "text/undo.hpp"

struct pending_timeout {
    int32_t id;       // for Lisp code
    int32_t timer_id; // of the timer that is armed for it
    Lisp_Object function, object;
    timeval due;
    int64_t resignal_ms; // 0: only once
};

static Lisp_Object timeout_list, async_timeout_list;
static Lisp_Object free_timeouts;
static int timeout_id_counter;

static pending_timeout& timeout_in(Lisp_Object record)
{
    return *reinterpret_cast<pending_timeout*>(as<opaque>(record)->data);
}

static Lisp_Object pending_timeout_mark(Lisp_Object record, mark_function mark)
{
    mark(timeout_in(record).function);
    return timeout_in(record).object;
}

static const char refusal[] = "Can't add timeouts in -batch mode";

static void arm(Lisp_Object record, bool async)
{
    pending_timeout& timeout = timeout_in(record);
    const timeval& due = timeout.due;
    if (async)
        timeout.timer_id = schedule_async_timeout(due.tv_sec, int(due.tv_usec));
    else
        timeout.timer_id =
            event_source_or_error(refusal).es_add_timer_op(due.tv_sec, int(due.tv_usec));
    Lisp_Object& list = async ? async_timeout_list : timeout_list;
    list = cons(record, list);
}

int schedule_timeout(int64_t milliseconds, int64_t resignal_milliseconds, Lisp_Object function,
                     Lisp_Object object, bool async)
{
    if (!async)
        event_source_or_error(refusal);
    pending_timeout timeout{
        timeout_id_counter,   0, function, object, time_of_day_after(milliseconds),
        resignal_milliseconds};
    timeout_id_counter = (timeout_id_counter + 1) & most_positive_integer;
    arm(opaque_free_list_take(free_timeouts, &timeout), async);
    return timeout.id;
}

// Removes the timeout whose FIELD is ID from its list. Returns it, or nil if there is none.
static Lisp_Object take_timeout(int32_t pending_timeout::* field, int id, bool async)
{
    for (Lisp_Object* link = async ? &async_timeout_list : &timeout_list; *link != nil;
         link = &cdr_of(*link)) {
        Lisp_Object cell = *link, record = car_of(cell);
        if (timeout_in(record).*field == id) {
            *link = cdr_of(cell);
            release_cons(cell);
            return record;
        }
    }
    return nil;
}

bool timeout_pending_p(int id, bool async)
{
    for (Lisp_Object rest = async ? async_timeout_list : timeout_list; rest != nil;
         rest = cdr_of(rest))
        if (timeout_in(car_of(rest)).id == id)
            return true;
    return false;
}

void cancel_timeout(int id, bool async)
{
    Lisp_Object record = take_timeout(&pending_timeout::id, id, async);
    if (record == nil)
        return;
    if (async)
        cancel_async_timeout(timeout_in(record).timer_id);
    else
        event_source_or_error(refusal).es_remove_timer_op(timeout_in(record).timer_id);
    opaque_free_list_give_back(free_timeouts, record);
}

// A timer that is late skips the times that it has missed.
static timeval next_due_time(const timeval& due, int64_t interval)
{
    timeval now = time_of_day_after(0);
    int64_t late = (now.tv_sec - due.tv_sec) * 1000000 + now.tv_usec - due.tv_usec;
    int64_t missed = late < 0 ? 0 : late / (interval * 1000);
    int64_t wait = (missed + 1) * interval;
    timeval then, step{time_t(wait / 1000), suseconds_t(wait % 1000 * 1000)};
    timeradd(&due, &step, &then);
    return then;
}

int take_due_timeout(int timer_id, bool async, Lisp_Object* function, Lisp_Object* object)
{
    Lisp_Object record = take_timeout(&pending_timeout::timer_id, timer_id, async);
    lisp_assert(record != nil);
    pending_timeout& timeout = timeout_in(record);
    int id = timeout.id;
    *function = timeout.function;
    *object = timeout.object;
    if (timeout.resignal_ms) {
        timeout.due = next_due_time(timeout.due, timeout.resignal_ms);
        arm(record, async);
    } else {
        opaque_free_list_give_back(free_timeouts, record);
    }
    return id;
}

void run_timeout(int id, Lisp_Object function, Lisp_Object object, bool async)
{
    const char* warning_text =
        async ? "Error in asynchronous timeout callback" : "Error in timeout callback";
    // The running command decides whether the region stays highlighted, not the callback.
    bool region_stays = zquill_region_stays;
    int depth = binding_depth();
    bind_change_author(change_author::program);
    keep_match_data_until_unwound();
    Lisp_Object value = call_lisp_1_trapping_errors(warning_text, function, object);
    unwind_to_depth(depth);
    zquill_region_stays = region_stays;
    if (value == unbound_marker)
        cancel_timeout(id, async); // the next call would probably fail too
}

void run_async_timeout(int timer_id)
{
    Lisp_Object function, object;
    int id = take_due_timeout(timer_id, true, &function, &object);
    gc_protect guard(function, object);
    run_timeout(id, function, object, true);
}

// ---- Primitives

int64_t timeout_milliseconds(Lisp_Object seconds, bool zero_allowed)
{
    if (!is_integer(seconds) && !is_float(seconds))
        signal_wrong_type(predicates.numberp, seconds);
    double value = number_to_double(seconds);
    if (value < 0)
        signal_error_with_object("timeout is negative", seconds);
    if (value == 0 && !zero_allowed)
        signal_error_with_object("timeout is non-positive", seconds);
    if (!(value < 4294967))
        signal_error_with_object("timeout would exceed 32 bits when represented in milliseconds",
                                 seconds);
    return int64_t(value * 1000);
}

static Lisp_Object new_timeout(Lisp_Object seconds, Lisp_Object function, Lisp_Object object,
                               Lisp_Object resignal, bool async)
{
    int64_t wait = timeout_milliseconds(seconds, false);
    int64_t interval = resignal == nil ? 0 : timeout_milliseconds(resignal, false);
    return box_int(schedule_timeout(wait, interval, function, object, async));
}

// (add-timeout SECS FUNCTION OBJECT &optional RESIGNAL)
// Call FUNCTION with OBJECT after SECS seconds.
// If Lisp code is running then, FUNCTION is called when that code ends or waits,
// as in `sit-for'.
// SECS may be a float. With RESIGNAL, repeat the call every RESIGNAL seconds, until it fails.
// Return an id for `disable-timeout'.
static Lisp_Object add_timeout(Lisp_Object seconds, Lisp_Object function, Lisp_Object object,
                               Lisp_Object resignal)
{
    return new_timeout(seconds, function, object, resignal, false);
}

// (disable-timeout ID)
// Cancel the timeout ID, a value of `add-timeout', if it is pending.
static Lisp_Object disable_timeout(Lisp_Object id)
{
    check_integer(id);
    cancel_timeout(unbox_int(id), false);
    return nil;
}

// (add-async-timeout SECS FUNCTION OBJECT &optional RESIGNAL)
// Like `add-timeout', but FUNCTION is called even while other Lisp code is running.
// A non-nil `inhibit-quit' delays it. FUNCTION may interrupt any operation in
// the middle. Return an id for `disable-async-timeout'.
static Lisp_Object add_async_timeout(Lisp_Object seconds, Lisp_Object function, Lisp_Object object,
                                     Lisp_Object resignal)
{
    return new_timeout(seconds, function, object, resignal, true);
}

// (disable-async-timeout ID)
// Cancel the timeout ID, a value of `add-async-timeout', if it is pending.
static Lisp_Object disable_async_timeout(Lisp_Object id)
{
    check_integer(id);
    cancel_timeout(unbox_int(id), true);
    return nil;
}

constinit primitive timeout_primitives[] = {
    {"add-timeout", add_timeout, required(3)},
    {"disable-timeout", disable_timeout},
    {"add-async-timeout", add_async_timeout, required(3)},
    {"disable-async-timeout", disable_async_timeout},
};

void define_timeout_primitives()
{
    define_primitives(timeout_primitives);
}

void create_timeout_lists()
{
    free_timeouts = opaque_free_list_create(sizeof(pending_timeout), pending_timeout_mark);
    timeout_list = async_timeout_list = nil;
    for (Lisp_Object* root : {&free_timeouts, &timeout_list, &async_timeout_list})
        register_static_root(root);
}
