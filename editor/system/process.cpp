// The records of processes, and starting subprocesses. Two pipes connect each subprocess with the editor.

#include "system/process.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/features.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/loader.hpp"
#include "lisp/printer.hpp"
#include "system/child.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"
#include "text/marker.hpp"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

Lisp_Object process_list;
constinit struct process_symbols process_symbols;

static Lisp_Object process_connection_type;

// ---- The record type

static Lisp_Object mark_process(Lisp_Object x, mark_function mark)
{
    const process* p = as<process>(x);
    for (Lisp_Object field :
         {p->name, p->command, p->filter, p->sentinel, p->buffer, p->mark, p->pid})
        mark(field);
    return p->status;
}

static void print_process(Lisp_Object x, Lisp_Object target, bool escape)
{
    const process* p = as<process>(x);
    if (print_readably)
        signal_error_formatted("printing unreadable object #<process %s>", name_text(p->name));
    if (!escape) {
        print_object(p->name, target, false);
        return;
    }
    print_c_text(network_process_p(p) ? "#<network connection " : "#<process ", target);
    print_object(p->name, target, true);
    print_c_text(network_process_p(p) ? " " : " pid ", target);
    print_object(p->pid, target, true);
    print_c_text(" state:", target);
    print_object(p->status, target, true);
    print_c_text(">", target);
}

constinit record_type_pair process::type{{.type_name = "process",
                                          .mark_method = mark_process,
                                          .print_method = print_process,
                                          .fixed_size = sizeof(process)}};

// ---- Finding processes

static process* checked_process(Lisp_Object x)
{
    if (!is<process>(x))
        signal_wrong_type(process_symbols.processp, x);
    return as<process>(x);
}

// (processp OBJECT)
// Return t if OBJECT is a process: a subprocess or a network connection.
static Lisp_Object processp(Lisp_Object x)
{
    return box_bool(is<process>(x));
}

// (process-list)
// Return a list of all processes, the newest first.
static Lisp_Object list_processes()
{
    return copy_sequence(process_list);
}

// (get-process NAME)
// Return the process called NAME, or nil.
// NAME may also be a process, which is returned.
Lisp_Object get_process(Lisp_Object name)
{
    if (is<process>(name))
        return name;
    check_string(name);
    for (Lisp_Object tail = process_list; is_cons(tail); tail = cdr_of(tail)) {
        quit_check();
        if (string_equal(name, as<process>(car_of(tail))->name) != nil)
            return car_of(tail);
    }
    return nil;
}

// (get-buffer-process BUFFER)
// Return the newest process that belongs to BUFFER, or nil if there is none.
// BUFFER is a buffer or its name.
Lisp_Object get_buffer_process(Lisp_Object name)
{
    Lisp_Object buffer = name == nil ? nil : get_buffer(name);
    if (buffer != nil)
        for (Lisp_Object tail = process_list; is_cons(tail); tail = cdr_of(tail))
            if (as<process>(car_of(tail))->buffer == buffer)
                return car_of(tail);
    return nil;
}

process* resolve_process_arg(Lisp_Object x)
{
    Lisp_Object found = x == nil ? nil : get_process(x);
    if (found == nil)
        found = get_buffer_process(x == nil ? current_buffer() : x);
    if (found == nil && x == nil)
        signal_error_formatted("Current buffer has no process");
    if (found == nil)
        signal_error_formatted("Process %s does not exist", name_text(x));
    return as<process>(found);
}

Lisp_Object descriptor_process(int infd)
{
    for (Lisp_Object tail = process_list; is_cons(tail); tail = cdr_of(tail))
        if (as<process>(car_of(tail))->infd == infd)
            return car_of(tail);
    return nil;
}

// ---- Making and dropping processes

static Lisp_Object unused_process_name(Lisp_Object name)
{
    Lisp_Object result = name;
    gc_protect guard(result);
    for (int i = 1; get_process(result) != nil; ++i) {
        std::string text = name_text(name) + ("<" + std::to_string(i) + ">");
        result = string_from_bytes(text.data(), int(text.size()));
    }
    return result;
}

static process* new_process_record(Lisp_Object name)
{
    name = unused_process_name(name);
    process* p = new_lcrecord_of<process>();
    for (Lisp_Object* field : {&p->command, &p->filter, &p->sentinel, &p->buffer, &p->pid})
        *field = nil;
    p->name = name;
    p->mark = make_marker();
    p->status = process_symbols.run;
    p->infd = p->outfd = -1;
    process_list = cons(to_lisp(p), process_list);
    return p;
}

// Starts to watch the process. The record owns the descriptors, even if this signals an error.
static void connect_process(process* p, int infd, int outfd)
{
    p->infd = infd;
    p->outfd = outfd;
    if (infd >= MAXDESC) {
        errno = EMFILE;
        signal_file_error_errno("Watching a process", list_of_one(p->name));
    }
    make_descriptor_nonblocking(infd);
    make_descriptor_nonblocking(outfd);
    watch_process_output(p);
}

void close_process_channels(process* p)
{
    if (p->output_watched)
        unwatch_process_output(p);
    if (p->outfd >= 0 && p->outfd != p->infd)
        os_close(p->outfd);
    if (p->infd >= 0)
        os_close(p->infd);
    p->infd = p->outfd = -1;
}

void drop_process(process* p)
{
    process_list = delq_unchecked(to_lisp(p), process_list);
    set_marker(p->mark, nil, nil);
    close_process_channels(p);
}

static Lisp_Object drop_unless_started(Lisp_Object x)
{
    if (as<process>(x)->pid == nil)
        drop_process(as<process>(x));
    return nil;
}

process* make_process_from_descriptors(Lisp_Object name, Lisp_Object buffer, int infd, int outfd)
{
    if (descriptor_process(infd) != nil)
        signal_error_formatted("There is already a process connected to fd %d", infd);
    int depth = binding_depth();
    process* p = new_process_record(name);
    push_unwind_handler(drop_unless_started, to_lisp(p));
    p->buffer = buffer;
    p->from_descriptors = true;
    connect_process(p, infd, outfd);
    p->pid = cons(box_int(infd), p->name);
    unwind_to_depth(depth);
    return p;
}

// ---- Subprocesses

static Lisp_Object find_program(Lisp_Object program)
{
    if (name_text(program)[0] == '/') {
        if (file_directory_p(program) != nil)
            signal_error_formatted("Specified program for new process is a directory");
        return program;
    }
    Lisp_Object found = nil;
    errno = 0;
    if (search_path_for_file(exec_path_list(), program, "", &found, X_OK) < 0) {
        errno = errno ? errno : ENOENT;
        signal_file_error_errno("Searching for program", list_of_one(program));
    }
    return expand_file_name(found, nil);
}

static void make_pipe(int* ends)
{
    if (pipe2(ends, O_CLOEXEC) != 0)
        signal_file_error_errno("Opening pty or pipe", nil);
}

static void spawn_piped_child(process* p, child_program& program)
{
    int ends[2];
    make_pipe(ends);
    owned_descriptor output(ends[0]), child_output(ends[1]);
    make_pipe(ends);
    owned_descriptor child_input(ends[0]), input(ends[1]);
    // This may signal an error, so it comes before the start of the program.
    connect_process(p, output.release(), input.release());
    program.descriptors[0] = child_input;
    program.descriptors[1] = program.descriptors[2] = child_output;
    program.group = child_group::process_group;
    p->pid = box_int(start_child(program));
}

// (start-process-internal NAME BUFFER PROGRAM &rest ARGS)
// Start PROGRAM with the arguments ARGS, which are strings, and return the process for it.
// NAME is the process's name, changed if another process has it already. The
// output is inserted into BUFFER, a buffer or its name; nil means that it is
// dropped.
static Lisp_Object start_process_internal(int count, Lisp_Object* arguments)
{
    Lisp_Object name = arguments[0], program = arguments[2], file = nil, buffer = nil;
    gc_protect guard(file, buffer);
    if (arguments[1] != nil)
        buffer = get_buffer_create(arguments[1]);
    check_string(name);
    check_string(program);
    file = find_program(program);
    child_program child = prepare_child(file, count - 3, arguments + 3);

    int depth = binding_depth();
    process* p = new_process_record(name);
    push_unwind_handler(drop_unless_started, to_lisp(p));
    p->buffer = buffer;
    p->command = list(count - 2, arguments + 2);
    if (buffer != nil)
        set_marker(p->mark, box_int(as<struct buffer>(buffer)->zv_char), buffer);
    spawn_piped_child(p, child);
    return unwind_to_depth(depth, to_lisp(p));
}

// ---- The fields of processes

// (process-id PROCESS)
// Return the process ID of PROCESS.
// For a network connection, return a pair (SERVICE . HOST).
static Lisp_Object process_id(Lisp_Object x)
{
    Lisp_Object pid = checked_process(x)->pid;
    return is_cons(pid) ? cons(car_of(pid), cdr_of(pid)) : pid;
}

// (process-name PROCESS)
// Return the name of PROCESS, a string.
static Lisp_Object process_name(Lisp_Object x)
{
    return checked_process(x)->name;
}

// (process-command PROCESS)
// Return the program of PROCESS and its arguments as a list of strings.
// For a network connection it is nil.
static Lisp_Object process_command(Lisp_Object x)
{
    return checked_process(x)->command;
}

// (process-tty-name PROCESS)
// Return the name of the terminal that connects PROCESS with the editor.
// This is always nil: processes are connected by pipes.
static Lisp_Object process_tty_name(Lisp_Object x)
{
    checked_process(x);
    return nil;
}

// (set-process-buffer PROCESS BUFFER)
// Insert the output of PROCESS into BUFFER; if BUFFER is nil, drop the output.
// Return BUFFER.
static Lisp_Object set_process_buffer(Lisp_Object x, Lisp_Object buffer)
{
    process* p = checked_process(x);
    if (buffer != nil && !is<struct buffer>(buffer))
        signal_wrong_type(predicates.bufferp, buffer);
    return p->buffer = buffer;
}

// (process-buffer PROCESS)
// Return the buffer of PROCESS, or nil.
// Its output goes there unless the process has a filter.
static Lisp_Object process_buffer(Lisp_Object x)
{
    return checked_process(x)->buffer;
}

// (process-mark PROCESS)
// Return the marker where the next output of PROCESS is inserted.
static Lisp_Object process_mark(Lisp_Object x)
{
    return checked_process(x)->mark;
}

// (set-process-filter PROCESS FILTER)
// Send the output of PROCESS to the function FILTER instead of its buffer.
// FILTER is called with the process and a string for each piece of output. If it
// is nil, the output goes to the buffer again; if it is t, the output is not
// read until there is another filter. Return FILTER.
Lisp_Object set_process_filter(Lisp_Object x, Lisp_Object filter)
{
    process* p = checked_process(x);
    if (p->infd >= 0 && filter == t)
        unwatch_process_output(p);
    else if (p->infd >= 0)
        watch_process_output(p);
    return p->filter = filter;
}

// (process-filter PROCESS)
// Return the function that gets the output of PROCESS, or nil; see `set-process-filter'.
static Lisp_Object process_filter(Lisp_Object x)
{
    return checked_process(x)->filter;
}

// (set-process-sentinel PROCESS SENTINEL)
// Call the function SENTINEL when the status of PROCESS changes.
// It gets the process and a string that describes the change. If SENTINEL is nil,
// the description is inserted into the process's buffer. Return SENTINEL.
static Lisp_Object set_process_sentinel(Lisp_Object x, Lisp_Object sentinel)
{
    return checked_process(x)->sentinel = sentinel;
}

// (process-sentinel PROCESS)
// Return the function that is called when the status of PROCESS changes, or nil.
static Lisp_Object process_sentinel(Lisp_Object x)
{
    return checked_process(x)->sentinel;
}

// (process-exit-status PROCESS)
// Return the exit status of PROCESS, or the number of the signal that stopped or killed it.
// Return 0 while it runs.
static Lisp_Object process_exit_status(Lisp_Object x)
{
    return box_int(checked_process(x)->code);
}

// (process-kill-without-query PROCESS &optional REQUIRE-QUERY-P)
// Let the editor end without asking about PROCESS; with REQUIRE-QUERY-P, let it ask.
// Return t if it would have asked before this call.
static Lisp_Object process_kill_without_query(Lisp_Object x, Lisp_Object query)
{
    process* p = checked_process(x);
    bool asked = !p->kill_without_query;
    p->kill_without_query = query == nil;
    return box_bool(asked);
}

// (process-kill-without-query-p PROCESS)
// Return t if the editor ends without asking about PROCESS.
static Lisp_Object process_kill_without_query_p(Lisp_Object x)
{
    return box_bool(checked_process(x)->kill_without_query);
}

// (set-process-window-size PROCESS HEIGHT WIDTH)
// Tell PROCESS that its terminal has HEIGHT lines of WIDTH characters.
// Return nil if it has no terminal.
static Lisp_Object set_process_window_size(Lisp_Object x, Lisp_Object height, Lisp_Object width)
{
    const process* p = checked_process(x);
    check_natnum(height);
    check_natnum(width);
    return box_bool(p->infd >= 0 &&
                    set_descriptor_window_size(p->infd, unbox_int(height), unbox_int(width)));
}

constinit primitive process_primitives[] = {
    {"processp", processp},
    {"process-list", list_processes},
    {"get-process", get_process},
    {"get-buffer-process", get_buffer_process},
    {"start-process-internal", start_process_internal, required(3)},
    {"process-id", process_id},
    {"process-name", process_name},
    {"process-command", process_command},
    {"process-tty-name", process_tty_name},
    {"set-process-buffer", set_process_buffer},
    {"process-buffer", process_buffer},
    {"process-mark", process_mark},
    {"set-process-filter", set_process_filter},
    {"process-filter", process_filter},
    {"set-process-sentinel", set_process_sentinel},
    {"process-sentinel", process_sentinel},
    {"process-exit-status", process_exit_status},
    {"process-kill-without-query", process_kill_without_query, required(1)},
    {"process-kill-without-query-p", process_kill_without_query_p},
    {"set-process-window-size", set_process_window_size},
};

constinit forwarded_variable process_variables[] = {
    // Non-nil means to remove a process from the list of processes when its end is reported.
    {"delete-exited-processes", delete_exited_processes},
    // This has no effect: subprocesses are always connected by pipes.
    {"process-connection-type", process_connection_type},
};

void register_symbols_process()
{
    define_symbol_globals(process_symbols);
    define_primitives(process_primitives);
    define_process_io_primitives();
    define_process_status_primitives();
    define_network_primitives();
}

void register_variables_process()
{
    delete_exited_processes = true;
    process_connection_type = t;
    define_forwarded_variables(process_variables);
    process_list = nil;
    register_static_root(&process_list);
    provide(intern_zstring("subprocesses"));
    provide(intern_zstring("network-streams"));
}
