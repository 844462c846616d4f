// Reading the output of processes, and writing to them.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/quit.hpp"
#include "core/shared_symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/catch.hpp"
#include "lisp/printer.hpp"
#include "system/files.hpp"
#include "system/process.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/excursions.hpp"
#include "text/marker.hpp"
#include "text/match_data.hpp"
#include "text/positions.hpp"
#include "text/text.hpp"
#include "text/undo.hpp"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

static constinit struct {
    symbol_global accept_process_output{"accept-process-output"};
} symbols;

// ---- Calling filters and sentinels

bool call_process_function(const char* warning_text, Lisp_Object function, process* p,
                           Lisp_Object text)
{
    int depth = binding_depth();
    bind_change_author(change_author::program);
    keep_match_data_until_unwound();
    call_watch watch = watch_call();
    Lisp_Object value = call_lisp_2_trapping_errors(warning_text, function, to_lisp(p), text);
    unwind_to_depth(depth);
    return value != unbound_marker || !watch.seems_endless();
}

// A filter that the user had to quit is removed: otherwise the next output would call it again.
static void call_filter(process* p, Lisp_Object text)
{
    Lisp_Object held = to_lisp(p), filter = p->filter;
    gc_protect guard(held, filter);
    if (call_process_function("Error in process filter", filter, p, text))
        return;
    if (p->filter == filter) {
        set_process_filter(held, nil);
        queue_error_warning("Error in process filter (disabling it)", list_of_one(errors.quit));
    }
}

// ---- Output

static Lisp_Object restore_read_only(Lisp_Object buffer_and_value)
{
    as<buffer>(car_of(buffer_and_value))->read_only = cdr_of(buffer_and_value);
    return nil;
}

static void insert_into_buffer(process* p, const char* text, int size)
{
    buffer* b = as<buffer>(p->buffer);
    const marker* mark = as<marker>(p->mark);
    int position =
        mark->owner == b ? std::clamp(marker_char_pos(mark), b->begv_char, b->zv_char) : b->zv_char;
    bool point_moves = b->point_char == position;
    bool region_stays = zquill_region_stays;

    int depth = binding_depth();
    push_unwind_handler(restore_read_only, cons(p->buffer, b->read_only));
    b->read_only = nil;
    bind_change_author(change_author::program);
    set_marker(p->mark, box_int(position), p->buffer);
    bind_hook_veto(hook_veto::none);
    size = insert_bytes_at(b, position, reinterpret_cast<const unsigned char*>(text), size, 0);
    if (b->live() && mark->owner == b) { // change hooks may kill the buffer or move the mark
        int end = std::min(marker_char_pos(mark) + size, b->zv_char);
        set_marker(p->mark, box_int(end), p->buffer);
        if (point_moves)
            move_buffer_point(b, end);
    }
    unwind_to_depth(depth);
    zquill_region_stays = region_stays;
    mark_changed_everywhere(change_kind::modeline);
}

uint32_t pieces_read;

bool insert_at_process_mark(process* p, const char* text, int size)
{
    bool failed;
    Lisp_Object held = to_lisp(p);
    gc_protect guard(held);
    Lisp_Object error = call_with_every_error_caught(
        [=] {
            insert_into_buffer(p, text, size);
            return nil;
        },
        &failed);
    if (!failed)
        return true;
    if (car_of(error) == errors.quit)
        signal(errors.quit, cdr_of(error));
    std::string warning =
        std::string("Error inserting the output of process ") + name_text(p->name);
    queue_error_warning(warning.c_str(), error);
    return false;
}

int process_read_output(process* p)
{
    char bytes[1024];
    if (p->infd < 0)
        return -1;
    if (p->filter == t) {
        errno = EAGAIN; // the output stays unread until P has another filter
        return -1;
    }
    int count = int(os_read(p->infd, bytes, sizeof bytes));
    if (count <= 0)
        return count;
    ++p->pieces_read;
    ++pieces_read;
    if (p->filter != nil)
        call_filter(p, string_from_bytes(bytes, count));
    else if (is<buffer>(p->buffer) && as<buffer>(p->buffer)->live() &&
             !insert_at_process_mark(p, bytes, count))
        set_process_filter(to_lisp(p), t); // stop reading
    return count;
}

// ---- Input

// Waits until P takes input or any process has output, at most a second. If P still takes no input, reads output,
// because P may be stuck until its output is read.
static void wait_until_writable(process* p)
{
    pollfd watched[MAXDESC + 1] = {{p->outfd, POLLOUT, 0}};
    int count = 1;
    for (Lisp_Object tail = process_list; is_cons(tail); tail = cdr_of(tail))
        if (const process* other = as<process>(car_of(tail)); other->output_watched)
            watched[count++] = {other->infd, POLLIN, 0};
    poll(watched, nfds_t(count), 1000);
    quit_check();
    if (!watched[0].revents)
        call_lisp_0(symbols.accept_process_output);
}

static ptrdiff_t write_without_sigpipe(int descriptor, const char* bytes, size_t size)
{
    signal_handler previous = install_signal_handler(SIGPIPE, SIG_IGN);
    ptrdiff_t result = os_write_all(descriptor, bytes, size);
    int saved_errno = errno;
    install_signal_handler(SIGPIPE, previous);
    errno = saved_errno;
    return result;
}

// If this returns false, errno says why.
static bool end_input(const process* p)
{
    owned_descriptor nowhere(os_open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (nowhere < 0)
        return false;
    if (network_process_p(p))
        shutdown(p->outfd, SHUT_WR); // closing outfd is not enough: infd is the same connection
    dup3(nowhere, p->outfd, O_CLOEXEC);
    return true;
}

static Lisp_Object end_writing(Lisp_Object x)
{
    process* p = as<process>(x);
    p->unsent = nullptr;
    if (std::exchange(p->input_ends, false) && p->outfd >= 0)
        end_input(p);
    return nil;
}

// While this function waits for P, a filter may call it for P again. The inner call only appends its text to that of
// the outer call, which sends both.
static void write_to_process(process* p, std::string text)
{
    Lisp_Object held = to_lisp(p);
    gc_protect guard(held);
    if (p->unsent && p->outfd >= 0) {
        if (p->unsent->size() + text.size() > most_positive_integer)
            signal_error_formatted("Process %s does not read its input", name_text(p->name));
        if (!p->input_ends)
            *p->unsent += text;
        return;
    }
    int depth = binding_depth();
    push_unwind_handler(end_writing, held);
    p->unsent = &text;
    size_t sent = 0;
    do {
        if (p->outfd < 0)
            signal_error_with_object("Process not open for writing", to_lisp(p));
        ptrdiff_t count = write_without_sigpipe(p->outfd, text.data() + sent, text.size() - sent);
        if (count >= 0) {
            sent += size_t(count);
            continue;
        }
        if (errno == EPIPE) {
            set_process_status(p, process_symbols.exit, 256, false);
            close_process_channels(p);
            signal_error_formatted("SIGPIPE raised on process %s; closed it", name_text(p->name));
        }
        if (errno != EAGAIN)
            signal_file_error_errno("writing to process", list_of_one(to_lisp(p)));
        wait_until_writable(p);
    } while (sent < text.size());
    unwind_to_depth(depth);
}

// (process-send-region PROCESS START END)
// Send the text between START and END to PROCESS as input.
// PROCESS may be a process, its name or the name of its buffer; nil means the
// current buffer's process.
static Lisp_Object process_send_region(Lisp_Object x, Lisp_Object start, Lisp_Object end)
{
    process* p = resolve_process_arg(x);
    int from, to;
    buffer_range_from_args(current_buffer_record, start, end, &from, &to, 0);
    std::string text(size_t(to - from), '\0');
    copy_text(current_buffer_record, from, to, text.data());
    write_to_process(p, std::move(text));
    return nil;
}

// (process-send-string PROCESS STRING &optional FROM TO)
// Send STRING, or its part between the indices FROM and TO, to PROCESS as input.
// PROCESS may be a process, its name or the name of its buffer; nil means the
// current buffer's process.
static Lisp_Object process_send_string(Lisp_Object x, Lisp_Object string, Lisp_Object from,
                                       Lisp_Object to)
{
    process* p = resolve_process_arg(x);
    check_string(string);
    int start, end;
    string_range_from_args(string, from, to, &start, &end,
                           position_nil_is_bound | position_negative_from_end);
    std::string text(as_string(string).data + start, size_t(end - start));
    write_to_process(p, std::move(text));
    return nil;
}

// (process-send-eof &optional PROCESS)
// Let PROCESS see the end of its input.
// Return PROCESS.
static Lisp_Object process_send_eof(Lisp_Object x)
{
    process* p = resolve_process_arg(x);
    if (p->status != process_symbols.run)
        signal_error_formatted("Process %s not running", name_text(p->name));
    if (p->unsent)
        p->input_ends = true;
    else if (!end_input(p))
        signal_file_error_errno("Opening output file",
                                list_of_one(string_from_zstring("/dev/null")));
    return x;
}

constinit primitive process_io_primitives[] = {
    {"process-send-region", process_send_region},
    {"process-send-string", process_send_string, required(2)},
    {"process-send-eof", process_send_eof, required(0)},
};

void define_process_io_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(process_io_primitives);
}
