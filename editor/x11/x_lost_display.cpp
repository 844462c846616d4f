// Handles the loss of a display's connection. Its device can be deleted only when no command runs.
// Until then, nothing may wait for the display, and drawing on it has no effect.

#include "console/event_source.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "display/frame.hpp"
#include "lisp/calls.hpp"

#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_lost_display.hpp"

#include <X11/Xlibint.h> // after the editor's headers: defines macros
#undef max
#undef min

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

// Whether a warning would be visible on another device.
static bool has_other_screen(device* lost)
{
    Lisp_Object other = find_other_device(lost, false);
    return other != nil && as<device>(other)->ops != &stream_console_type;
}

static void report_loss(Display* display, device* lost, int error)
{
    const char* name = DisplayString(display);
    unsigned long requests = NextRequest(display) - 1, known = LastKnownRequestProcessed(display);
    int events = QLength(display);
    if (!has_other_screen(lost)) {
        print_to_stderr("\n%s: Fatal I/O Error %d (%s) on display connection \"%s\"\n",
                        program_name(), error, std::strerror(error), name);
        print_to_stderr("  after %lu requests (%lu known processed) with %d events remaining.\n",
                        requests, known, events);
    } else {
        queue_warning_formatted(shared.x, shared.critical,
                                "I/O Error %d (%s) on display connection \"%s\"\n"
                                "  after %lu requests (%lu known processed) with %d events "
                                "remaining.\n",
                                error, std::strerror(error), name, requests, known, events);
    }
}

// Makes requests to a lost display harmless. Without this, the library fails when its buffer is
// full, or when it has no identifier for a new window.
static void discard_requests(Display* display)
{
    XSetAfterFunction(display, [](Display* display) {
        display->bufptr = display->buffer;
        return 0;
    });
    display->resource_alloc = [](Display*) { return XID(1); };
    display->idlist_alloc = [](Display*, XID* ids, int count) { std::fill_n(ids, count, XID(1)); };
}

// Replaces the connection with a descriptor that is never readable. A broken connection is always
// readable, which would keep the toolkit busy. All lost displays share this descriptor, so
// none of them may ever be closed.
static void silence_connection(Display* display)
{
    static int silent = eventfd(0, EFD_CLOEXEC);
    close(ConnectionNumber(display));
    display->fd = silent;
}

// ---- Attempts

static loss_mode current_mode;
static bool any_lost;

static void set_mode(loss_mode mode)
{
    current_mode = mode;
    if (!any_lost)
        return;
    any_lost = false;
    for_each_x_device([](const device* d) {
        if (!x_data(d) || !x_data(d)->lost || !x_display(d))
            return;
        any_lost = true;
        // While XlibDisplayIOError is set, requests do nothing. Mode `ask' clears it: then a request that needs an
        // answer calls x_connection_lost_handler, which ends the running x_attempt().
        unsigned long flags = x_display(d)->flags & ~XlibDisplayIOError;
        x_display(d)->flags = current_mode == loss_mode::ask ? flags : flags | XlibDisplayIOError;
    });
}

x_loss_scope::x_loss_scope(loss_mode mode) : outer(current_mode)
{
    set_mode(mode);
}

x_loss_scope::~x_loss_scope()
{
    set_mode(outer);
}

void signal_display_lost()
{
    signal_error_formatted("The connection to the X server broke");
}

static void delete_later(device* lost)
{
    for (Lisp_Object rest = lost->frame_list; is_cons(rest); rest = cdr_of(rest))
        as<frame>(car_of(rest))->visibility = 0; // redisplay skips them
    queue_magic_eval_event([](Lisp_Object device) { device_io_error_delete(device); },
                           to_lisp(lost));
    poke_signal_event_pipe();
}

static int x_connection_lost_handler(Display* display)
{
    int error = errno;
    device* lost = find_x_device(display); // null: it is being opened, or is Motif's own
    if (!lost || !std::exchange(x_data(lost)->lost, true)) {
        discard_requests(display);
        silence_connection(display);
        if (lost)
            lost->input_descriptor = ConnectionNumber(display);
        if (lost && x_data(lost)->opened) { // otherwise the code that opens it signals an error
            report_loss(display, lost, error);
            delete_later(lost);
        }
    }
    any_lost = true;
    if (current_mode != loss_mode::ignore) {
        set_mode(loss_mode::ignore); // so that cleaning up does not throw again
        throw_to(x_attempt_tag(), t);
    }
    return 0;
}

// Breaks the connection, but does not free the display: Motif keeps data about each display, and
// would use them for a new display at the same address.
void x_end_connection(device* d)
{
    x_data(d)->opened = false; // suppresses the report of the loss
    XSync(x_display(d), False);
    shutdown(ConnectionNumber(x_display(d)), SHUT_RDWR);
    XSync(x_display(d), False);
}

extern "C" int (*_XInitDisplayLock_fn)(Display* display);

void x_watch_connections()
{
    // Disable the library's locks. Only one thread uses the library, and x_connection_lost_handler
    // may throw while a lock is held.
    _XInitDisplayLock_fn = nullptr;
    _XLockMutex_fn = _XUnlockMutex_fn = nullptr;
    XSetIOErrorHandler(x_connection_lost_handler);
}

void x_guard_dispatching(Display* display)
{
    static XtEventDispatchProc inner[128];
    for (int type = KeyPress; type < 128; ++type)
        inner[type] = XtSetEventDispatcher(display, type, [](XEvent* event) -> Boolean {
            const device* d = find_x_device(event->xany.display);
            if (!d || x_data(d)->lost)
                return False; // the event was read before the loss
            Boolean dispatched = True;
            x_attempt(loss_mode::ask, [&] { dispatched = inner[event->type & 127](event); });
            set_mode(loss_mode::ignore); // the toolkit frees widgets next: do not throw
            return dispatched;
        });
}

// ---- Displays that do not answer

// Whether the user quits, or opening a display takes too long. D may be null while the display is
// being opened.
static bool is_given_up(const device* d, std::chrono::steady_clock::time_point since)
{
    auto silence = std::chrono::steady_clock::now() - since;
    if (silence < std::chrono::seconds(2))
        return false;
    x_poll_for_quit(d);
    return quit_flag != nil || (silence > std::chrono::seconds(15) && (!d || !x_data(d)->opened));
}

// Replaces the system's `poll', in which the X library could wait for a server forever. To give up,
// this function shuts down the connection, which the library then treats as lost.
int poll_with_patience(pollfd* descriptors, nfds_t count, int timeout) asm("poll");
int poll_with_patience(pollfd* descriptors, nfds_t count, int timeout)
{
    const device* waiting = nullptr;
    if (count == 1 && timeout < 0)
        for_each_x_device([&](const device* d) {
            if (x_data(d) && x_display(d) && ConnectionNumber(x_display(d)) == descriptors->fd)
                waiting = d;
        });
    if (!waiting && (count != 1 || timeout >= 0 || current_mode != loss_mode::ask)) {
        timespec limit{timeout / 1000, timeout % 1000 * 1000000L};
        return ppoll(descriptors, count, timeout < 0 ? nullptr : &limit, nullptr);
    }
    auto since = std::chrono::steady_clock::now();
    constexpr timespec moment{0, 200'000'000};
    for (;;) {
        int result = ppoll(descriptors, count, &moment, nullptr);
        if (result > 0 || (result < 0 && errno != EINTR))
            return result;
        if (is_given_up(waiting, since))
            shutdown(descriptors->fd, SHUT_RDWR);
    }
}

// Replaces the system's `connect', which waits for minutes if a host is off or behind a firewall. This
// function gives up after 15 seconds, or when the user quits.
int connect_with_patience(int socket, const sockaddr* address, socklen_t size) asm("connect");
int connect_with_patience(int socket, const sockaddr* address, socklen_t size)
{
    auto connect_now = [&] { return int(syscall(SYS_connect, socket, address, size)); };
    if (current_mode != loss_mode::ask || address->sa_family == AF_UNIX)
        return connect_now();
    int flags = fcntl(socket, F_GETFL);
    fcntl(socket, F_SETFL, flags | O_NONBLOCK);
    int result = connect_now();
    if (result < 0 && errno == EINPROGRESS) {
        pollfd connected{socket, POLLOUT, 0};
        poll_with_patience(&connected, 1, -1);
        int error = 0;
        socklen_t error_size = sizeof error;
        getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &error_size);
        result = error ? -1 : 0;
        errno = error;
    }
    int error = errno;
    fcntl(socket, F_SETFL, flags);
    errno = error;
    return result;
}
