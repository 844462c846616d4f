// Signals. Handlers set flags; the quit check, which every long loop makes, acts on them.

#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"

#include <csignal>

volatile int async_event_pending;
Lisp_Object quit_flag, inhibit_quit;
int quit_check_inhibited;

signal_handler install_signal_handler(int signal_number, signal_handler handler)
{
    struct sigaction action = {}, old;
    action.sa_handler = handler;
    sigemptyset(&action.sa_mask);
    sigaction(signal_number, &action, &old);
    return old.sa_handler;
}

void install_fatal_signal_handlers()
{
    // While the program builds itself, a crash should end it as simply as possible.
    if (noninteractive && !initialized)
        return;
    for (int signal_number : {SIGHUP, SIGQUIT, SIGILL, SIGTRAP, SIGABRT, SIGFPE, SIGBUS, SIGSEGV,
                              SIGSYS, SIGPIPE, SIGTERM, SIGXCPU, SIGXFSZ, SIGUSR1, SIGUSR2, SIGALRM,
                              SIGVTALRM})
        install_signal_handler(signal_number, fatal_signal_handler);
}

int check_async_happenings()
{
    async_event_pending = 0;
    return quit_check_if_signalled();
}

// Nothing reads a terminal yet that could hold a quit character.
int quit_check_if_signalled() { return 0; }

static Lisp_Object restore_quit_check(Lisp_Object saved)
{
    quit_check_inhibited = unbox_int(saved);
    return nil;
}

void begin_no_quit_check()
{
    bind_dynamically(intern_zstring("inhibit-quit"), t);
    push_unwind_handler(restore_quit_check, box_int(quit_check_inhibited));
    quit_check_inhibited = 1;
}

void begin_blocking_call() {}
void end_blocking_call() {}
