// Signals. Most handlers only set flags and wake the event loop. The quit check, which every long
// loop calls, acts on the flags.
//
// One interval timer sends SIGALRM. It serves the earliest asynchronous timeout, or interrupts a blocking
// system call after some seconds.

#include "system/signals.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "system/start_up_steps.hpp"
#include "system/timer_queue.hpp"
#include "text/buffer.hpp"

#include <cerrno>
#include <csignal>
#include <sys/mman.h>
#include <unistd.h>

volatile int async_event_pending, input_signal_count;
Lisp_Object quit_flag, inhibit_quit;
int quit_check_inhibited;

static volatile int quit_check_signal_pending; // the next quit check must look for a quit character
static volatile int async_alarm_pending, alarm_during_input_wait;
static bool timeout_runs_during_input_wait;
static int blocking_call_depth;
static int async_timer_suppress_count;
static bool interrupt_handlers_installed, in_emergency_dialog;
static volatile int emergency_dialog_pending; // shown by the next quit check
static timer_node* async_timer_queue;

static constinit struct {
    symbol_global inhibit_quit{"inhibit-quit"};
} symbols;

signal_handler install_signal_handler(int signal_number, signal_handler handler)
{
    struct sigaction action = {}, old;
    action.sa_handler = handler;
    // The handlers that end the program run on a separate stack, because the normal one may be full.
    bool ends_program = handler == fatal_signal_handler || handler == ending_signal_handler;
    action.sa_flags = ends_program ? SA_ONSTACK : 0;
    sigemptyset(&action.sa_mask);
    sigaction(signal_number, &action, &old);
    return old.sa_handler;
}

static bool is_ignored(int signal_number)
{
    struct sigaction action;
    return sigaction(signal_number, nullptr, &action) == 0 && action.sa_handler == SIG_IGN;
}

void install_fatal_signal_handlers()
{
    // While the program is being built, the default action of fatal signals is best.
    if (noninteractive && !initialized)
        return;
    stack_t stack = {};
    stack.ss_size = fatal_signal_stack_size;
    stack.ss_sp = mmap(nullptr, stack.ss_size, PROT_READ | PROT_WRITE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (stack.ss_sp != MAP_FAILED)
        sigaltstack(&stack, nullptr);
    for (int signal_number :
         {SIGILL, SIGTRAP, SIGABRT, SIGFPE, SIGBUS, SIGSEGV, SIGSYS, SIGPIPE, SIGALRM, SIGVTALRM})
        install_signal_handler(signal_number, fatal_signal_handler);
    // Without this signal, writing a file that gets too large is only an error, as on a full disk.
    install_signal_handler(SIGXFSZ, SIG_IGN);
    prepare_ending_signals();
    // A batch run keeps ignoring the signals that `nohup' or the shell made it ignore. Other runs do this
    // only for SIGHUP, and only without a terminal.
    auto may_stay_ignored = [](int signal_number) {
        return noninteractive || (signal_number == SIGHUP && !isatty(STDIN_FILENO));
    };
    for (int signal_number : {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGXCPU, SIGUSR1, SIGUSR2})
        if (!may_stay_ignored(signal_number) || !is_ignored(signal_number))
            install_signal_handler(signal_number, ending_signal_handler);
}

// ---- The interval timer

static void sigalrm_async_handler(int)
{
    async_event_pending = 1;
    quit_check_signal_pending = 1;
    if (blocking_call_depth > 0)
        return; // the alarm only had to interrupt the call
    async_alarm_pending = 1;
    if (event_source_reading)
        alarm_during_input_wait = 1;
    poke_signal_event_pipe();
}

static void arm_interval_timer(timeval left) // zero: disarm it
{
    if (timerisset(&left))
        install_signal_handler(SIGALRM, sigalrm_async_handler);
    itimerval setting = {{0, 0}, left};
    setitimer(ITIMER_REAL, &setting, nullptr);
}

static void rearm_async_timer()
{
    if (async_timer_suppress_count > 0)
        return;
    timeval left = {0, 0};
    if (timer_queue_time_left(async_timer_queue, &left) && !timerisset(&left))
        left.tv_usec = 1; // it is due already, but 0 would stop the timer
    arm_interval_timer(left);
}

int schedule_async_timeout(int64_t seconds, int microseconds)
{
    int id = timer_queue_insert(&async_timer_queue, seconds, microseconds);
    if (async_timer_queue->id == id)
        rearm_async_timer();
    return id;
}

void cancel_async_timeout(int id)
{
    bool was_first = async_timer_queue && async_timer_queue->id == id;
    timer_queue_remove(&async_timer_queue, id);
    if (was_first)
        rearm_async_timer();
}

static void block_async_interrupts()
{
    if (interrupt_handlers_installed)
        devices_disable_input_signals();
    if (async_timer_suppress_count++ == 0)
        arm_interval_timer({0, 0});
}

static void unblock_async_interrupts()
{
    if (interrupt_handlers_installed)
        devices_enable_input_signals();
    lisp_assert(async_timer_suppress_count > 0);
    if (--async_timer_suppress_count == 0)
        rearm_async_timer();
}

void begin_blocking_call()
{
    if (blocking_call_depth++ > 0)
        return;
    block_async_interrupts();
    arm_interval_timer({15, 0});
}

void end_blocking_call()
{
    if (blocking_call_depth == 0 || --blocking_call_depth > 0)
        return;
    arm_interval_timer({0, 0});
    unblock_async_interrupts();
}

// ---- The dialog after interrupts without effect

static bool read_yes(const char* question)
{
    print_to_stdout("%s", question);
    std::fflush(stdout);
    char answer = 'n', rest;
    if (os_read(STDIN_FILENO, &answer, 1) == 1)
        for (rest = answer; rest != '\n' && os_read(STDIN_FILENO, &rest, 1) == 1;)
            ;
    return answer == 'y' || answer == 'Y';
}

// This may interrupt any code. So it must not collect garbage, and no error may leave it.
static void auto_save_in_emergency()
{
    Lisp_Object saved_inhibit_quit = inhibit_quit;
    inhibit_quit = t;
    ++gc_forbidden;
    give_out_memory_reserve();
    bool failed;
    call_with_every_error_caught([] { return do_auto_save(nil, nil); }, &failed);
    --gc_forbidden;
    inhibit_quit = saved_inhibit_quit;
    print_to_stdout(failed ? "\nAuto-saving failed.\n"
                           : "\n"); // start a new line after auto-saving's messages
}

static void emergency_dialog()
{
    if (in_emergency_dialog)
        return;
    in_emergency_dialog = true;
    std::fflush(stdout);
    controlling_console_restore_modes();
    sigset_t interrupt;
    sigemptyset(&interrupt);
    sigaddset(&interrupt, SIGINT);
    sigprocmask(SIG_UNBLOCK, &interrupt, nullptr);
    stop_own_process_group();

    if (read_yes("Auto-save? (y or n) "))
        auto_save_in_emergency();
    if (read_yes("Abort (and dump core)? (y or n) "))
        assertion_failure("signal", 0, "abort()");
    print_to_stdout("Continuing...\n");
    std::fflush(stdout);
    controlling_console_enter_editor_modes();
    controlling_console_redraw();
    in_emergency_dialog = false;
}

// ---- The quit check

int quit_check_if_signalled()
{
    if (quit_check_inhibited || !quit_check_signal_pending)
        return 0;
    quit_check_signal_pending = 0;
    backend_poll_quit();
    return 1;
}

static Lisp_Object clear_input_wait_flag(Lisp_Object)
{
    timeout_runs_during_input_wait = false;
    return nil;
}

static void run_due_async_timeout()
{
    timeval left;
    bool is_due = timer_queue_time_left(async_timer_queue, &left) && !timerisset(&left);
    // The timeout may have been cancelled after SIGALRM arrived.
    int id = is_due ? timer_queue_pop(&async_timer_queue) : 0;
    rearm_async_timer();
    if (!is_due)
        return;
    int depth = binding_depth();
    if (alarm_during_input_wait) {
        alarm_during_input_wait = 0;
        timeout_runs_during_input_wait = true;
        push_unwind_handler(clear_input_wait_flag, nil);
    } else {
        // The interrupted function may use objects that the collector does not see.
        push_unwind_handler(restore_gc_forbidden, box_int(gc_forbidden));
        gc_forbidden = 1;
    }
    push_unwind_handler(set_buffer_if_live, current_buffer()); // the timeout may change it
    run_async_timeout(id);
    unwind_to_depth(depth);
}

int check_async_happenings()
{
    async_event_pending = 0;
    end_if_signalled();
    if (emergency_dialog_pending) {
        emergency_dialog_pending = 0;
        if (inhibit_quit != nil && !trapped_call_inhibits_quit())
            emergency_dialog();
        else
            quit_flag = t; // quitting is possible again, so no dialog is needed
    }
    if (async_alarm_pending) {
        if (inhibit_quit == nil && quit_flag == nil) {
            async_alarm_pending = 0;
            run_due_async_timeout();
        } else {
            async_event_pending = 1; // the next quit check looks again
        }
    }
    return quit_check_if_signalled();
}

static Lisp_Object restore_quit_check(Lisp_Object saved)
{
    quit_check_inhibited = unbox_int(saved);
    return nil;
}

Lisp_Object restore_quit_flag(Lisp_Object saved)
{
    if (saved != nil)
        quit_flag = saved;
    return nil;
}

void begin_no_quit_check()
{
    bind_dynamically(symbols.inhibit_quit, t);
    push_unwind_handler(restore_quit_check, box_int(quit_check_inhibited));
    quit_check_inhibited = 1;
}

// ---- Interrupts

// The first interrupt quits. If it has no effect, the second one makes the next quit check show the dialog.
// If that has no effect either, the third one shows the dialog at once.
static void sigint_quit_handler(int)
{
    int saved_errno = errno;
    if (fake_quit_char_pending && !event_source_reading && controlling_console_is_live()) {
        if (emergency_dialog_pending && !gc_in_progress) {
            emergency_dialog_pending = 0;
            emergency_dialog();
        } else {
            emergency_dialog_pending = 1;
            async_event_pending = 1;
        }
    } else {
        quit_flag = t;
        async_event_pending = 1;
        fake_quit_char_pending = 1;
        poke_signal_event_pipe();
    }
    errno = saved_errno;
}

static void sigpoll_input_handler(int)
{
    async_event_pending = 1;
    quit_check_signal_pending = 1;
    input_signal_count = input_signal_count + 1;
}

void install_interrupt_handlers()
{
    if (!noninteractive) {
        install_signal_handler(SIGINT, sigint_quit_handler);
        install_signal_handler(SIGALRM, sigalrm_async_handler);
        install_signal_handler(SIGPOLL, sigpoll_input_handler);
    }
    async_timer_suppress_count = 0;
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    interrupt_handlers_installed = true;
}

// (waiting-for-user-input-p)
// Return t if called by an asynchronous timeout that fell due while the editor was waiting for input.
static Lisp_Object waiting_for_user_input_p()
{
    return box_bool(timeout_runs_during_input_wait);
}

constinit primitive signal_handling_primitives[] = {
    {"waiting-for-user-input-p", waiting_for_user_input_p},
};

void register_symbols_signal()
{
    define_symbol_globals(symbols);
    define_primitives(signal_handling_primitives);
}
