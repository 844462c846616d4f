// The ways in which the program ends: `kill-quill', a fatal signal, a fatal message, a failed assertion.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"

#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

int preparing_for_armageddon;

static Lisp_Object invocation_name, invocation_directory;
static bool in_fatal_signal;

static constinit struct {
    symbol_global kill_quill_hook{"kill-quill-hook"},
        save_buffers_kill_quill{"save-buffers-kill-quill"};
} symbols;

// ---- Messages that need no Lisp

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

static void print_crash_report(int signal_number)
{
    print_to_stderr("\nFatal error (%d).\n", signal_number);
    print_to_stderr(
        "Your files have been auto-saved.\n"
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

void prepare_for_exit(int signal_number, Lisp_Object)
{
    preparing_for_armageddon = 1;
    inhibit_quit = t;
    do_auto_save(t, nil);
    std::fflush(stdout);
    all_consoles_restore_modes();
    if (signal_number != 0 && signal_number != SIGTERM)
        print_crash_report(signal_number);
    hang_up_buffer_processes(nil);
    release_locks_of_modified_buffers();
}

void fatal_signal_handler(int signal_number)
{
    install_signal_handler(signal_number, SIG_DFL);
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, signal_number);
    sigprocmask(SIG_UNBLOCK, &set, nullptr);
    // A second signal, in the middle of this, ends the program at once.
    if (!in_fatal_signal) {
        in_fatal_signal = true;
        prepare_for_exit(signal_number, nil);
        print_to_stderr("\nLisp backtrace follows:\n\n");
        debug_print_backtrace();
    }
    kill(getpid(), signal_number);
}

// (kill-quill &optional ARG)
// End the program.
// An integer ARG is its exit status.
Lisp_Object kill_quill(Lisp_Object status)
{
    gc_protect guard(status);
    if (!preparing_for_armageddon && !noninteractive)
        run_hook_symbol(symbols.kill_quill_hook);
    quit_check_inhibited = 1;
    inhibit_quit = t;
    if (!preparing_for_armageddon)
        remove_every_console();
    prepare_for_exit(0, is_string(status) ? status : nil);
    std::exit(is_integer(status) ? unbox_int(status) : 0);
}

// ---- The program's own name

void set_invocation_names(Lisp_Object name, Lisp_Object directory)
{
    invocation_name = name;
    invocation_directory = directory;
}

static Lisp_Object copy_of(Lisp_Object x)
{
    return is_string(x) ? string_from_bytes(as_string(x).data, as_string(x).size) : x;
}

// (invocation-name)
// Return the name that this program was started by, without its directory.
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
    // The name that this program was started by, without its directory.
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
