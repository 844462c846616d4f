// How the program ends: `kill-quill', a fatal signal, a fatal message or a failed assertion.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/eval.hpp"
#include "lisp/printer.hpp"

#include <algorithm>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <unistd.h>

int preparing_for_armageddon;

static Lisp_Object invocation_name, invocation_directory;
static bool in_fatal_signal;

static constinit struct {
    symbol_global kill_quill_hook{"kill-quill-hook"},
        save_buffers_kill_quill{"save-buffers-kill-quill"};
} symbols;

// ---- Messages without Lisp

void print_to_stderr(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
}

void print_to_stdout(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::vprintf(format, arguments);
    va_end(arguments);
}

void exit_with_fatal_message(const char* format, ...)
{
    std::fputs("\nTessel: ", stderr);
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
    std::fputs("\n", stderr);
    std::fflush(stderr);
    std::exit(1);
}

void assertion_failure(const char* file, int line, const char* text)
{
    print_to_stderr("Fatal error: assertion failed, file %s, line %d, %s\n", file, line, text);
    std::abort();
}

// ---- Shutting down

static void report_lost_text()
{
    if (!everything_is_auto_saved())
        print_to_stderr("Not all of your files could be auto-saved.\n");
}

static void print_crash_report(int signal_number)
{
    print_to_stderr("\nFatal error (%d).\n", signal_number);
    if (everything_is_auto_saved())
        print_to_stderr("Your files have been auto-saved.\n");
    report_lost_text();
    print_to_stderr(
        "Use `M-x recover-session' to recover them.\n"
        "\n"
        "Please report this problem to whoever maintains Tessel on this system. Tell as\n"
        "much as you can about its configuration: operating system and hardware,\n"
        "compiler and options, and whether you built the program yourself.\n"
        "\n"
        "If there is a core file, please add a stack backtrace from it. To get one, type\n"
        "\n"
        "  gdb ");
    const char* name = is_string(invocation_name) ? as_string(invocation_name).data : "tessel";
    if (is_string(invocation_directory) && as_string(invocation_directory).data[0] == '/') {
        const lisp_string& directory = as_string(invocation_directory);
        bool ended = directory.data[directory.size - 1] == '/';
        print_to_stderr(ended ? "%s%s" : "%s/%s", directory.data, name);
    } else {
        print_to_stderr("`which %s`", name);
    }
    print_to_stderr(" core\n"
                    "\n"
                    "then type `where' when the debugger prompt comes up.\n"
                    "(If you don't have GDB on your system, you might have DBX,\n"
                    "or XDB, or SDB.  A similar procedure should work for all of\n"
                    "these.  Ask your system administrator if you need more help.)\n");
}

// Runs STEP. An error is only reported, so that the other steps still run.
template <class Step> static void take_exit_step(Step step)
{
    bool failed;
    Lisp_Object condition = call_with_handlers(
        t,
        [&] {
            step();
            return nil;
        },
        &failed);
    if (failed)
        print_to_stderr("%s\n", as_string(text_for_report(condition, error_message_string)).data);
}

static timer_t reminder;
static bool reminder_exists;
constexpr int patience_seconds = 2;

static bool remind_after(int seconds)
{
    itimerspec wait = {{0, 0}, {seconds, 0}}; // 0 seconds: stop the timer
    return reminder_exists && timer_settime(reminder, 0, &wait, nullptr) == 0;
}

void prepare_for_exit(int signal_number, Lisp_Object, bool has_saved)
{
    preparing_for_armageddon = 1;
    inhibit_quit = t;
    give_out_memory_reserve();
    // The steps below call Lisp functions. After runaway recursion, make room for these calls.
    eval_depth = 0;
    max_specpdl_size = std::max(max_specpdl_size, binding_depth() + 1000);
    if (!has_saved)
        take_exit_step([] { do_auto_save(t, nil); });
    give_up_output_files();
    // If a terminal blocks the output below, this timer ends the program.
    if (signal_number != 0)
        remind_after(patience_seconds);
    std::fflush(stdout);
    take_exit_step(all_consoles_restore_modes);
    if (signal_number != 0 && signal_number != SIGTERM && signal_number != SIGINT)
        print_crash_report(signal_number);
    else if (!has_saved)
        report_lost_text();
    take_exit_step([] { hang_up_buffer_processes(nil); });
    take_exit_step(release_locks_of_modified_buffers);
}

// ---- Signals

static volatile int ending_signal; // a signal that asks the program to end
static timespec ending_signal_time;

// The signal may come in the middle of a change to a text. So it does not end the program at once: the next quit
// check does. If no quit check comes in time, a timer ends the program.
void ending_signal_handler(int signal_number)
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    if (ending_signal == 0) {
        ending_signal_time = now;
        ending_signal = signal_number;
        async_event_pending = 1;
        poke_signal_event_pipe();
        if (remind_after(patience_seconds))
            return;
    } else if (now.tv_sec - ending_signal_time.tv_sec < patience_seconds) {
        return; // the end of a login session may send several signals
    }
    fatal_signal_handler(ending_signal);
}

void prepare_ending_signals()
{
    sigevent event = {};
    event.sigev_notify = SIGEV_SIGNAL;
    event.sigev_signo = SIGTERM;
    reminder_exists = timer_create(CLOCK_MONOTONIC, &event, &reminder) == 0;
    ending_signal = 0;
}

void end_if_signalled()
{
    if (ending_signal == 0 || in_fatal_signal)
        return;
    if (gc_in_progress) {
        async_event_pending = 1;
        return;
    }
    remind_after(0);
    if (ending_signal == SIGHUP && is_used_at_other_terminals()) {
        // Keep running for the other terminals. Ignore SIGHUP from now on, because the shell of the closed terminal
        // may send it again.
        install_signal_handler(SIGHUP, SIG_IGN);
        ending_signal = 0;
        return;
    }
    // Raise the signal again, so that its handler runs on the alternate stack.
    install_signal_handler(ending_signal, fatal_signal_handler);
    raise(ending_signal);
}

void fatal_signal_handler(int signal_number)
{
    // The shell and the terminal may each send a hang-up. The second one must not interrupt the auto-saving below,
    // so ending_signal_handler() ignores further signals for a few seconds.
    if (signal_number == ending_signal) {
        clock_gettime(CLOCK_MONOTONIC, &ending_signal_time);
        install_signal_handler(signal_number, ending_signal_handler);
    } else {
        install_signal_handler(signal_number, SIG_DFL);
    }
    remind_after(0);
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, signal_number);
    sigaddset(&set, SIGTERM); // the timer's signal, which may have called this handler
    sigprocmask(SIG_UNBLOCK, &set, nullptr);
    if (stack_t stack; sigaltstack(nullptr, &stack) == 0 && stack.ss_flags & SS_ONSTACK)
        begin_native_stack(fatal_signal_stack_size);
    if (!in_fatal_signal) {
        in_fatal_signal = true;
        try {
            prepare_for_exit(signal_number, nil);
            print_to_stderr("\nLisp backtrace follows:\n\n");
            debug_print_backtrace();
        } catch (const lisp_exit&) {
            // A Lisp error or `throw' in these calls must not keep the program from ending.
        }
    }
    install_signal_handler(signal_number, SIG_DFL);
    kill(getpid(), signal_number);
    _exit(128 + signal_number); // signals do not end the first process of a container
}

// (kill-quill &optional ARG)
// End the program.
// If ARG is an integer, it is the exit status.
Lisp_Object kill_quill(Lisp_Object status)
{
    gc_protect guard(status);
    if (!preparing_for_armageddon && !noninteractive)
        run_hook_symbol(symbols.kill_quill_hook);
    quit_check_inhibited = 1;
    inhibit_quit = t;
    if (!preparing_for_armageddon)
        remove_every_console();
    int code = is_integer(status) ? unbox_int(status) : 0;
    // A batch program that ends normally needs no auto-saving: it saves files by itself.
    prepare_for_exit(0, is_string(status) ? status : nil, noninteractive && code == 0);
    if (noninteractive && (std::fflush(stdout) != 0 || std::ferror(stdout))) {
        print_to_stderr("Error writing to the standard output\n");
        code = code == 0 ? 1 : code;
    }
    std::exit(code);
}

// ---- The program's own name

void remember_invocation(Lisp_Object name, Lisp_Object directory)
{
    invocation_name = name;
    invocation_directory = directory;
}

static Lisp_Object copy_of(Lisp_Object x)
{
    return is_string(x) ? string_from_bytes(as_string(x).data, as_string(x).size) : x;
}

// (invocation-name)
// Return the name with which this program was started, without its directory.
static Lisp_Object invocation_name_of_run()
{
    return copy_of(invocation_name);
}

// (invocation-directory)
// Return the directory of this program's file.
static Lisp_Object invocation_directory_of_run()
{
    return copy_of(invocation_directory);
}

constinit primitive exit_primitives[] = {
    {"kill-quill", kill_quill, required(0), interactive("P")},
    {"invocation-name", invocation_name_of_run},
    {"invocation-directory", invocation_directory_of_run},
};

constinit forwarded_variable exit_variables[] = {
    // The name with which this program was started, without its directory.
    {"invocation-name", invocation_name},
    // The directory of this program's file.
    {"invocation-directory", invocation_directory},
};

void define_exit_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(exit_primitives);
}

void define_exit_variables()
{
    invocation_name = invocation_directory = nil;
    define_forwarded_variables(exit_variables);
}
