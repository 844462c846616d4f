// The profiler. At fixed intervals of processor time, a signal handler notes which Lisp function is running.
//
// The table of counts has a fixed size, because the handler cannot allocate memory. Other code that uses the table sets
// profiling_table_busy first. Meanwhile, the handler counts nothing.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/open_hash_table.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/bindings.hpp"
#include "lisp/eval.hpp"
#include "system/start_up_steps.hpp"

#include <cerrno>
#include <csignal>
#include <sys/time.h>

static int default_profiling_interval;
static bool profiling_is_on;
static volatile bool profiling_table_busy;
static open_hash_table* profiling_table; // function or label -> samples
constexpr int profiling_table_room = 10000;

static constinit struct {
    Lisp_Object redisplay, collecting, unknown, top_level;
} labels;

static Lisp_Object sampled_function()
{
    if (redisplay_is_running)
        return labels.redisplay;
    if (gc_in_progress)
        return labels.collecting;
    if (!backtrace_chain)
        return labels.top_level;
    Lisp_Object function = {backtrace_chain->function->word & ~mark_bit};
    return is_symbol(function) || is<compiled_function>(function) ? function : labels.unknown;
}

static void sigprof_sample_handler(int)
{
    if (profiling_table_busy || preparing_for_armageddon)
        return;
    profiling_table_busy = true;
    uint32_t key = sampled_function().word, count;
    if (!open_hash_table_lookup(key, *profiling_table, &count) &&
        profiling_table->count >= profiling_table_room) {
        key = labels.unknown.word; // already in the table, so it needs no new slot
        open_hash_table_lookup(key, *profiling_table, &count);
    }
    open_hash_table_put(key, count + 1, *profiling_table);
    profiling_table_busy = false;
}

void mark_profiling_table(mark_function mark)
{
    if (!profiling_table)
        return;
    bool was_busy = profiling_table_busy;
    profiling_table_busy = true;
    open_hash_table_map(*profiling_table, [=](uint32_t key, uint32_t) { mark({key}); });
    profiling_table_busy = was_busy;
}

static void empty_profiling_table()
{
    open_hash_table_clear(*profiling_table);
    open_hash_table_put(labels.unknown.word, 0, *profiling_table);
}

static void set_profiling_timer(int microseconds)
{
    timeval interval = {microseconds / 1000000, microseconds % 1000000};
    itimerval setting = {interval, interval};
    setitimer(ITIMER_PROF, &setting, nullptr);
}

// (start-profiling &optional MICROSECS)
// Start counting how often each Lisp function is found running.
// Samples are taken every MICROSECS microseconds of processor time, by default
// `default-profiling-interval'. See `get-profiling-info'.
static Lisp_Object start_profiling(Lisp_Object interval)
{
    int microseconds = default_profiling_interval;
    if (interval != nil) {
        check_natnum(interval);
        microseconds = unbox_int(interval);
    }
    if (!profiling_table) {
        profiling_table = open_hash_table_new(profiling_table_room);
        empty_profiling_table();
    }
    install_signal_handler(SIGPROF, sigprof_sample_handler);
    set_profiling_timer(microseconds > 0 ? microseconds : 1000);
    profiling_is_on = true;
    profiling_table_busy = false;
    return nil;
}

// (stop-profiling)
// Stop taking samples.
// The counts remain.
static Lisp_Object stop_profiling()
{
    set_profiling_timer(0);
    profiling_is_on = false;
    install_signal_handler(SIGPROF, fatal_signal_handler);
    return nil;
}

// (get-profiling-info)
// Return the counts since the last `clear-profiling-info': ((FUNCTION . COUNT) ...).
// Instead of a function there may be a string that describes what else the editor
// was doing.
static Lisp_Object get_profiling_info()
{
    if (!profiling_table)
        return nil;
    Lisp_Object result = nil;
    profiling_table_busy = true;
    open_hash_table_map(*profiling_table, [&](uint32_t key, uint32_t count) {
        if (count > 0)
            result = cons(cons({key}, box_int(count)), result);
    });
    profiling_table_busy = false;
    return result;
}

// (clear-profiling-info)
// Delete all counts.
static Lisp_Object clear_profiling_info()
{
    if (profiling_table) {
        profiling_table_busy = true;
        empty_profiling_table();
        profiling_table_busy = false;
    }
    return nil;
}

// (profiling-active-p)
// Return t if samples are being taken.
static Lisp_Object profiling_active_p()
{
    return box_bool(profiling_is_on);
}

constinit primitive profiling_primitives[] = {
    {"start-profiling", start_profiling, required(0), interactive("")},
    {"stop-profiling", stop_profiling, interactive("")},
    {"get-profiling-info", get_profiling_info},
    {"clear-profiling-info", clear_profiling_info, interactive("")},
    {"profiling-active-p", profiling_active_p},
};

constinit forwarded_variable profiling_variables[] = {
    // The default interval between samples, in microseconds of processor time.
    {"default-profiling-interval", default_profiling_interval},
};

void register_symbols_profiling()
{
    define_primitives(profiling_primitives);
}

void register_variables_profiling()
{
    default_profiling_interval = 1000;
    define_forwarded_variables(profiling_variables);
    labels = {string_from_zstring("(in redisplay)"), string_from_zstring("(in garbage collection)"),
              string_from_zstring("(unknown)"),
              string_from_zstring("(processing events at top level)")};
    for (Lisp_Object* label :
         {&labels.redisplay, &labels.collecting, &labels.unknown, &labels.top_level})
        register_static_root(label);
}
