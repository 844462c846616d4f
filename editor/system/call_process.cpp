// `call-process-internal': runs a program and waits for it, while its output arrives in a buffer.

#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/loader.hpp"
#include "lisp/opaque.hpp"
#include "system/child.hpp"
#include "system/files.hpp"
#include "system/process.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

static constinit struct {
    symbol_global executing_macro{"executing-macro"};
} symbols;

// ---- After a quit or an error

static Lisp_Object sync_child_kill(Lisp_Object pointer)
{
    const auto& child = *static_cast<awaited_child*>(opaque_pointer(pointer));
    opaque_pointer_release(pointer);
    if (!child.ended)
        kill(-child.pid, SIGKILL);
    return nil;
}

static Lisp_Object sync_child_cleanup(Lisp_Object pointer)
{
    auto& child = *static_cast<awaited_child*>(opaque_pointer(pointer));
    opaque_pointer_release(pointer);
    if (child.ended || kill(-child.pid, SIGINT) != 0)
        return nil;
    int depth = binding_depth();
    push_unwind_handler(sync_child_kill, opaque_from_pointer(&child));
    echo_message("Waiting for process to die...(type C-g again to kill it instantly)");
    wait_for_sync_child(child);
    unwind_to_depth(depth);
    echo_message("Waiting for process to die... done");
    return nil;
}

// ---- Input and output

struct call_destination {
    Lisp_Object buffer;     // nil: the output is dropped
    bool waits;             // for the program to end
    Lisp_Object error_file; // a name; t: mixed with the output; nil: dropped
};

static call_destination parse_destination(Lisp_Object argument)
{
    call_destination result{argument, true, t};
    if (is_cons(argument)) {
        result.buffer = car_of(argument);
        result.error_file = car(cdr_of(argument));
        if (result.error_file != nil && result.error_file != t)
            result.error_file = expand_file_name(result.error_file, nil);
    }
    if (is_integer(result.buffer))
        result = {nil, false, result.error_file};
    else if (result.buffer == t)
        result.buffer = current_buffer();
    else if (result.buffer != nil) {
        Lisp_Object found = is_string(result.buffer) ? get_buffer(result.buffer) : result.buffer;
        if (!is<buffer>(found))
            signal_wrong_type(predicates.bufferp, result.buffer);
        result.buffer = found;
    }
    return result;
}

static int open_error_file(Lisp_Object name)
{
    int result = name == nil
                     ? os_open("/dev/null", O_WRONLY | O_CLOEXEC)
                     : os_open(name_text(name), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (result < 0)
        signal_file_error_errno("Cannot open", list_of_one(name));
    return result;
}

// ---- Reading the output

static bool more_to_read_at_once(int descriptor)
{
    pollfd wanted = {descriptor, POLLIN, 0};
    return poll(&wanted, 1, 0) > 0;
}

// Reads all that is available, so that a long output needs few insertions.
static size_t read_available(int descriptor, char* bytes, size_t size)
{
    size_t filled = 0;
    do {
        ptrdiff_t count = read_allowing_quit(descriptor, bytes + filled, size - filled);
        if (count < 0)
            signal_file_error_errno("Reading the output of a program", nil);
        if (count == 0)
            break;
        filled += size_t(count);
    } while (filled < size && more_to_read_at_once(descriptor));
    return filled;
}

static void insert_program_output(int descriptor, Lisp_Object target, bool display)
{
    char bytes[65536];
    while (size_t count = read_available(descriptor, bytes, sizeof bytes)) {
        if (target != nil)
            insert_bytes_at(as<buffer>(target), -1, reinterpret_cast<unsigned char*>(bytes),
                            int(count), 0);
        if (display && !noninteractive && symbol_value_or_nil(symbols.executing_macro) == nil)
            run_redisplay();
    }
}

// (call-process-internal PROGRAM &optional INFILE BUFFER DISPLAY &rest ARGS)
// Run PROGRAM with the arguments ARGS, which are strings, and wait for it to end.
// Its input comes from the file INFILE; nil means no input. INFILE may also be
// a list (FILE DIRECTORY), where FILE is the only file in DIRECTORY. Both are
// deleted once FILE is open.
// The program's output is inserted at point in BUFFER, which is a buffer or its
// name, or t for the current buffer. If BUFFER is nil, the output is dropped. If
// it is 0, the output is dropped, and this function returns nil without waiting.
// BUFFER may also be a list (REAL-BUFFER STDERR). STDERR says where error
// messages go: t means to the same place as the output, nil drops them, and a
// string is the name of a file for them.
// If DISPLAY is non-nil, show the output as it arrives.
// Return the exit status as an integer, or a string that describes the signal
// that ended the program.
static Lisp_Object call_process_internal(int count, Lisp_Object* arguments)
{
    auto argument = [=](int i) { return i < count ? arguments[i] : nil; };
    check_string(argument(0));
    Lisp_Object program = nil, input_file = nil, input_directory = nil;
    gc_protect guard(program, input_file, input_directory);
    bool input_is_temporary = is_cons(argument(1));
    if (input_is_temporary)
        input_directory = expand_file_name(car(cdr_of(argument(1))), nil);
    if (argument(1) != nil)
        input_file = expand_file_name(input_is_temporary ? car_of(argument(1)) : argument(1), nil);
    call_destination destination = parse_destination(argument(2));
    gc_protect destination_guard(destination.buffer, destination.error_file);
    child_program child =
        prepare_child(argument(0), std::max(count - 4, 0), arguments + std::min(count, 4));
    errno = 0;
    if (search_path_for_file(exec_path_list(), argument(0), "", &program, X_OK) < 0) {
        errno = errno ? errno : ENOENT;
        signal_file_error_errno("Searching for program", list_of_one(argument(0)));
    }
    child.arguments[0] = name_text(program);
    child.group = child_group::session;

    const char* input_name = input_file == nil ? "/dev/null" : name_text(input_file);
    owned_descriptor input(open_allowing_quit(input_name, O_RDONLY | O_CLOEXEC));
    if (input < 0)
        signal_file_error_errno("Opening process input file",
                                list_of_one(string_from_external_text(input_name)));
    if (input_is_temporary) { // delete it now: the editor may be killed later
        unlink(input_name);
        rmdir(name_text(input_directory));
    }
    int ends[2] = {-1, -1};
    if (!destination.waits)
        ends[1] = os_open("/dev/null", O_WRONLY | O_CLOEXEC);
    else if (pipe2(ends, O_CLOEXEC) != 0)
        ends[1] = -1;
    owned_descriptor output(ends[0]), child_output(ends[1]);
    if (child_output < 0)
        signal_file_error_errno("Opening pty or pipe", nil);
    owned_descriptor errors(destination.error_file == t ? -1
                                                        : open_error_file(destination.error_file));
    child.descriptors[0] = input;
    child.descriptors[1] = child_output;
    child.descriptors[2] = errors < 0 ? child_output : errors;

    awaited_child running(start_child(child));
    input.close();
    child_output.close();
    errors.close();
    if (!destination.waits)
        return nil;

    int depth = binding_depth();
    push_unwind_handler(sync_child_cleanup, opaque_from_pointer(&running));
    insert_program_output(output, destination.buffer, argument(3) != nil);
    wait_for_sync_child(running);
    unwind_to_depth(depth);
    return WIFSIGNALED(running.status)
               ? string_from_zstring(signal_name_text(WTERMSIG(running.status)))
               : box_int(WEXITSTATUS(running.status));
}

constinit primitive call_process_primitives[] = {
    {"call-process-internal", call_process_internal, required(1)},
};

void register_symbols_call_process()
{
    define_symbol_globals(symbols);
    define_primitives(call_process_primitives);
    define_environment_primitives();
}
