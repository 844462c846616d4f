// The status of processes: noticing changes, reporting them to Lisp, and sending signals.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "system/child.hpp"
#include "system/files.hpp"
#include "system/process.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"
#include "text/case_tables.hpp"

#include <cerrno>
#include <csignal>
#include <string>
#include <sys/ioctl.h>
#include <sys/wait.h>

bool delete_exited_processes;

static int process_change_tick, process_change_tick_reported;
static volatile int sigchld_count;

struct known_signal {
    int number;
    const char* name; // for `signal-process'
    const char* text; // null: status messages say "unknown signal"
};

constexpr known_signal signals[] = {
    {SIGHUP, "SIGHUP", "hangup"},
    {SIGINT, "SIGINT", "interrupt"},
    {SIGQUIT, "SIGQUIT", "quit"},
    {SIGILL, "SIGILL", "illegal instruction"},
    {SIGTRAP, nullptr, "trace trap"},
    {SIGABRT, "SIGABRT", "IOT instruction"},
    {SIGKILL, "SIGKILL", "kill"},
    {SIGFPE, "SIGFPE", "floating point exception"},
    {SIGBUS, "SIGBUS", "bus error"},
    {SIGSEGV, "SIGSEGV", "segmentation violation"},
    {SIGSYS, "SIGSYS", "bad argument to system call"},
    {SIGPIPE, "SIGPIPE", "write on a pipe with no one to read it"},
    {SIGALRM, "SIGALRM", "alarm clock"},
    {SIGTERM, "SIGTERM", "software termination signum"},
    {SIGUSR1, "SIGUSR1", "user defined signal 1"},
    {SIGUSR2, "SIGUSR2", "user defined signal 2"},
    {SIGCHLD, "SIGCHLD", "death of a child"},
    {SIGPWR, nullptr, "power-fail restart"},
    {SIGURG, "SIGURG", nullptr},
    {SIGSTOP, "SIGSTOP", nullptr},
    {SIGTSTP, "SIGTSTP", nullptr},
    {SIGCONT, "SIGCONT", nullptr},
    {SIGTTIN, "SIGTTIN", nullptr},
    {SIGTTOU, "SIGTTOU", nullptr},
    {SIGIO, "SIGIO", nullptr},
    {SIGXCPU, "SIGXCPU", nullptr},
    {SIGXFSZ, "SIGXFSZ", nullptr},
    {SIGVTALRM, "SIGVTALRM", nullptr},
    {SIGPROF, "SIGPROF", nullptr},
    {SIGWINCH, "SIGWINCH", nullptr},
};

const char* signal_name_text(int signal_number)
{
    for (const known_signal& row : signals)
        if (row.number == signal_number && row.text)
            return row.text;
    return "unknown signal";
}

// ---- Changes

void note_process_change()
{
    ++process_change_tick;
}

void set_process_status(process* p, Lisp_Object status, int code, bool core_dumped)
{
    p->status = status;
    p->code = code;
    p->core_dumped = core_dumped;
    ++p->tick;
    note_process_change();
}

static void sigchld_count_handler(int)
{
    sigchld_count = sigchld_count + 1;
    poke_signal_event_pipe();
}

static void note_child_status(pid_t pid, int status)
{
    for (Lisp_Object tail = process_list; is_cons(tail); tail = cdr_of(tail)) {
        process* p = as<process>(car_of(tail));
        if (p->pid != box_int(pid))
            continue;
        if (WIFSTOPPED(status))
            set_process_status(p, process_symbols.stop, WSTOPSIG(status), false);
        else if (WIFSIGNALED(status))
            set_process_status(p, process_symbols.signal, WTERMSIG(status), WCOREDUMP(status));
        else if (WIFEXITED(status))
            set_process_status(p, process_symbols.exit, WEXITSTATUS(status), false);
        else if (p->status != process_symbols.run) // else `continue-process' has set it
            set_process_status(p, process_symbols.run, 0, false);
        return;
    }
    note_awaited_child_status(pid, status);
}

void reap_children()
{
    if (sigchld_count == 0)
        return;
    sigchld_count = 0; // a signal that arrives from now on is handled by the next call
    int status;
    while (pid_t pid = waitpid(-1, &status, WNOHANG | WUNTRACED | WCONTINUED)) {
        if (pid > 0)
            note_child_status(pid, status);
        else if (errno != EINTR)
            return;
    }
}

// ---- Reporting changes to Lisp

static std::string process_status_text(const process* p)
{
    std::string ending = p->core_dumped ? " (core dumped)\n" : "\n";
    if (p->status == process_symbols.signal || p->status == process_symbols.stop) {
        std::string text = signal_name_text(p->code);
        text[0] = char(upcase_byte(current_buffer_record, (unsigned char)text[0]));
        return text + ending;
    }
    if (p->status == process_symbols.exit)
        return p->code == 0 ? "finished\n"
                            : "exited abnormally with code " + std::to_string(p->code) + ending;
    return symbol_name_of(p->status).data;
}

static Lisp_Object restore_sentinel(Lisp_Object process_and_sentinel)
{
    as<process>(car_of(process_and_sentinel))->sentinel = cdr_of(process_and_sentinel);
    return nil;
}

// While a sentinel runs, it is not called for other changes of the same process.
static void call_sentinel(process* p, const std::string& message)
{
    Lisp_Object sentinel = p->sentinel;
    int depth = binding_depth();
    push_unwind_handler(restore_sentinel, cons(to_lisp(p), sentinel));
    p->sentinel = nil;
    call_process_function("Error in process sentinel", sentinel, p,
                          string_from_bytes(message.data(), int(message.size())));
    unwind_to_depth(depth);
}

// Reads only what is there now: programs that the process has started may write endlessly.
static void read_waiting_output(process* p)
{
    int size = 0;
    if (p->infd < 0 || ioctl(p->infd, FIONREAD, &size) != 0)
        return;
    for (int count; size > 0 && (count = process_read_output(p)) > 0;)
        size -= count;
}

static void report_change(process* p)
{
    p->update_tick = p->tick;
    read_waiting_output(p);
    std::string message = process_status_text(p);
    bool ended = p->status == process_symbols.signal || p->status == process_symbols.exit;
    if (ended)
        close_process_channels(p);
    if (p->sentinel == nil && p->status != process_symbols.run && is<buffer>(p->buffer) &&
        as<buffer>(p->buffer)->live()) {
        std::string report = std::string("\nProcess ") + name_text(p->name) + " " + message;
        insert_at_process_mark(p, report.data(), int(report.size()));
    }
    if (ended && delete_exited_processes)
        drop_process(p);
    if (p->sentinel != nil)
        call_sentinel(p, message);
}

bool notify_process_status_changes()
{
    reap_children();
    int tick = process_change_tick;
    if (tick == process_change_tick_reported)
        return false;
    Lisp_Object rest = copy_sequence(process_list);
    gc_protect guard(rest);
    bool reported = false;
    for (; is_cons(rest); rest = cdr_of(rest))
        if (process* p = as<process>(car_of(rest)); p->tick != p->update_tick) {
            report_change(p);
            reported = true;
        }
    mark_changed_everywhere(change_kind::modeline);
    run_redisplay();
    process_change_tick_reported = tick;
    return reported;
}

// (process-status PROCESS)
// Return the status of PROCESS, a symbol.
// It is `run', `stop', `exit' or `signal' for a subprocess, `open' or `closed'
// for a network connection. PROCESS may be a process or a name; nil means the
// current buffer's process. If no process has the name, return nil.
static Lisp_Object process_status(Lisp_Object x)
{
    if (is_string(x) && (x = get_process(x)) == nil)
        return nil;
    const process* p = resolve_process_arg(x);
    if (network_process_p(p) && p->status == process_symbols.run)
        return process_symbols.open;
    if (network_process_p(p) && p->status == process_symbols.exit)
        return process_symbols.closed;
    return p->status;
}

std::string_view buffer_process_status(const buffer* b)
{
    Lisp_Object found = get_buffer_process(to_lisp(b));
    if (found == nil)
        return {};
    const lisp_string& name = symbol_name_of(process_status(found));
    return {name.data, size_t(name.size)};
}

// ---- Signals to processes

// The child is the leader of its own process group.
static void signal_process_group(process* p, int signal_number, bool no_message)
{
    if (network_process_p(p))
        signal_error_formatted("Network connection %s is not a subprocess", name_text(p->name));
    if (p->infd < 0)
        signal_error_formatted("Process %s is not active", name_text(p->name));
    kill(-unbox_int(p->pid), signal_number);
    if (signal_number == SIGCONT) {
        set_process_status(p, process_symbols.run, 0, false);
        if (!no_message)
            notify_process_status_changes();
    }
}

template <int signal_number>
static Lisp_Object send_signal(Lisp_Object x, Lisp_Object /* only terminals have a current group */)
{
    signal_process_group(resolve_process_arg(x), signal_number, false);
    return x;
}

// (interrupt-process &optional PROCESS CURRENT-GROUP)
// Interrupt PROCESS and the programs that it started.
// Return PROCESS. It may be a process, its name or the name of its buffer; nil
// means the current buffer's process. CURRENT-GROUP has no effect.
constexpr auto interrupt_process = send_signal<SIGINT>;

// (kill-process &optional PROCESS CURRENT-GROUP)
// Kill PROCESS and the programs that it started.
// The arguments are those of `interrupt-process'.
constexpr auto kill_process = send_signal<SIGKILL>;

// (quit-process &optional PROCESS CURRENT-GROUP)
// Send the quit signal to PROCESS and the programs that it started.
// The arguments are those of `interrupt-process'.
constexpr auto quit_process = send_signal<SIGQUIT>;

// (stop-process &optional PROCESS CURRENT-GROUP)
// Stop PROCESS and the programs that it started, until `continue-process'.
// The arguments are those of `interrupt-process'.
constexpr auto stop_process = send_signal<SIGTSTP>;

// (continue-process &optional PROCESS CURRENT-GROUP)
// Continue PROCESS and the programs that it started.
// The arguments are those of `interrupt-process'.
constexpr auto continue_process = send_signal<SIGCONT>;

static int signal_number_named(const char* name)
{
    for (const known_signal& row : signals)
        if (row.name && std::strcmp(row.name, name) == 0)
            return row.number;
    signal_error_formatted("Undefined signal name %s", name);
}

// (signal-process PID SIGNAL)
// Send SIGNAL to the process with the number PID.
// SIGNAL is a number or a symbol like `SIGHUP'. Return 0, or -1 if that
// failed.
static Lisp_Object signal_process(Lisp_Object pid, Lisp_Object signal)
{
    check_integer(pid);
    if (!is_integer(signal)) {
        check_symbol(signal);
        signal = box_int(signal_number_named(symbol_name_of(signal).data));
    }
    return box_int(kill(unbox_int(pid), unbox_int(signal)));
}

// ---- Ending processes

static void close_connection(process* p)
{
    set_process_status(p, process_symbols.exit, 0, false);
    drop_process(p);
}

// (delete-process PROCESS)
// Kill PROCESS or close the connection, and remove it from the list of processes.
// PROCESS may be a process, its name or the name of its buffer; nil means the
// current buffer's process.
static Lisp_Object delete_process(Lisp_Object x)
{
    process* p = resolve_process_arg(x);
    if (network_process_p(p)) {
        close_connection(p);
        return nil;
    }
    Lisp_Object held = to_lisp(p);
    gc_protect guard(held);
    if (p->infd >= 0) {
        signal_process_group(p, SIGKILL, true);
        set_process_status(p, process_symbols.signal, SIGKILL, false);
        notify_process_status_changes();
    }
    drop_process(p);
    return nil;
}

void hang_up_buffer_processes(Lisp_Object buffer_or_nil)
{
    Lisp_Object rest = copy_sequence(process_list);
    gc_protect guard(rest);
    for (; is_cons(rest); rest = cdr_of(rest)) {
        process* p = as<process>(car_of(rest));
        if (buffer_or_nil != nil && p->buffer != buffer_or_nil)
            continue;
        if (network_process_p(p))
            close_connection(p);
        else if (p->infd >= 0)
            signal_process_group(p, SIGHUP, true);
    }
    if (buffer_or_nil == nil)
        hang_up_awaited_children();
}

constinit primitive process_status_primitives[] = {
    {"process-status", process_status},
    {"interrupt-process", interrupt_process, required(0)},
    {"kill-process", kill_process, required(0)},
    {"quit-process", quit_process, required(0)},
    {"stop-process", stop_process, required(0)},
    {"continue-process", continue_process, required(0)},
    {"signal-process", signal_process},
    {"delete-process", delete_process},
};

void define_process_status_primitives()
{
    define_primitives(process_status_primitives);
}

void process_init()
{
    process_list = nil;
    install_signal_handler(SIGCHLD, sigchld_count_handler);
}
