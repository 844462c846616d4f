// What becomes of a display whose connection breaks. Its device can only be deleted when no command
// runs, so until then nothing may wait for it, and whatever is drawn there goes nowhere.

#include "console/event_source.hpp"
#include "core/start_up.hpp"
#include "display/frame.hpp"
#include "lisp/calls.hpp"

#include "x11/x_device.hpp"
#include "x11/x_selection.hpp"

#include <X11/Xlibint.h> // behind the others
#undef max
#undef min

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

static device* device_of_display(Display* display)
{
    device* found = nullptr;
    for_each_x_device([&](device* d) {
        if (x_data(d) && x_display(d) == display)
            found = d;
    });
    return found;
}

// Somebody will see a warning.
static bool has_other_screen(device* lost)
{
    Lisp_Object other = find_other_device(lost, false);
    return other != nil && as<device>(other)->ops != &stream_console_type;
}

static void tell_user(Display* display, device* lost, int error)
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

// The library no longer empties its buffer, and fails when that is full.
static void discard_requests(Display* display)
{
    auto discard = [](Display* display) {
        display->bufptr = display->buffer;
        return 0;
    };
    // The function that sets it would wait for a lock that the caller of this holds.
    (display->flags & XlibDisplayPrivSync ? display->savedsynchandler : display->synchandler) =
        discard;
}

// The end of a connection can be read for ever, and the toolkit would do nothing else.
static void silence_connection(Display* display)
{
    int silent = eventfd(0, EFD_CLOEXEC);
    if (silent < 0)
        return;
    dup3(silent, ConnectionNumber(display), O_CLOEXEC);
    close(silent);
}

int x_connection_lost_handler(Display* display)
{
    int error = errno;
    device* lost = device_of_display(display);
    tell_user(display, lost, error);
    discard_requests(display);
    silence_connection(display);
    if (!lost)
        return 0;
    x_data(lost)->lost = true;
    for (Lisp_Object rest = lost->frame_list; is_cons(rest); rest = cdr_of(rest))
        as<frame>(car_of(rest))->visibility = 0; // redisplay passes over them
    queue_magic_eval_event([](Lisp_Object device) { device_io_error_delete(device); },
                           to_lisp(lost));
    poke_signal_event_pipe();
    return 0;
}
