// What becomes of a display whose connection breaks. Its device can only be deleted when no command
// runs, so until then nothing may wait for it, and whatever is drawn there goes nowhere.

#include "console/event_source.hpp"
#include "core/start_up.hpp"
#include "display/frame.hpp"
#include "lisp/calls.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_image.hpp"
#include "x11/x_lost_display.hpp"

#include <X11/Xlibint.h> // behind the others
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
#include <unistd.h>
#include <utility>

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

// The library no longer empties its buffer, and fails when that is full, and when it has no number for
// a new window.
static void discard_requests(Display* display)
{
    auto discard = [](Display* display) {
        display->bufptr = display->buffer;
        return 0;
    };
    // The function that sets it would wait for a lock that the caller of this holds.
    (display->flags & XlibDisplayPrivSync ? display->savedsynchandler : display->synchandler) =
        discard;
    display->resource_alloc = [](Display*) { return XID(1); };
    display->idlist_alloc = [](Display*, XID* ids, int count) { std::fill_n(ids, count, XID(1)); };
    display->lock_fns = nullptr; // whoever holds the lock may be left
    display->lock = nullptr;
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
        // Without it the library finds out again, and calls the handler.
        unsigned long flags = x_display(d)->flags & ~XlibDisplayIOError;
        x_display(d)->flags = current_mode == loss_mode::ask ? flags : flags | XlibDisplayIOError;
    });
}

x_loss_scope::x_loss_scope(loss_mode mode)
    : outer(current_mode), resource_setting_depth(frame_resource_setting_depth),
      specifier_change_depth(frame_specifier_change_depth)
{
    set_mode(mode);
}
x_loss_scope::~x_loss_scope()
{
    set_mode(outer);
    frame_resource_setting_depth = resource_setting_depth;
    frame_specifier_change_depth = specifier_change_depth;
}

int x_connection_lost_handler(Display* display)
{
    int error = errno;
    device* lost = device_of_display(display);
    if (!lost || !x_data(lost)->lost) {
        discard_requests(display);
        silence_connection(display);
        if (lost && x_data(lost)->opened) // else somebody gets an error
            tell_user(display, lost, error);
    }
    if (lost && !std::exchange(x_data(lost)->lost, true) && x_data(lost)->opened) {
        for (Lisp_Object rest = lost->frame_list; is_cons(rest); rest = cdr_of(rest))
            as<frame>(car_of(rest))->visibility = 0; // redisplay passes over them
        queue_magic_eval_event([](Lisp_Object device) { device_io_error_delete(device); },
                               to_lisp(lost));
        poke_signal_event_pipe();
    }
    any_lost = true;
    if (current_mode != loss_mode::ignore) {
        set_mode(loss_mode::ignore); // for destructors and unwinding handlers
        throw_to(x_attempt_tag(), t);
    }
    if (!lost) // Motif's own; the library would end the program
        signal_error_with_object("The connection to the X server broke",
                                 string_from_external_text(DisplayString(display)));
    return 0;
}

void x_guard_dispatching(Display* display)
{
    static XtEventDispatchProc inner[128];
    for (int type = KeyPress; type < 128; ++type)
        inner[type] = XtSetEventDispatcher(display, type, [](XEvent* event) -> Boolean {
            Boolean dispatched = True;
            x_attempt(loss_mode::ask, [&] { dispatched = inner[event->type & 127](event); });
            set_mode(loss_mode::ignore); // next the toolkit frees destroyed widgets
            return dispatched;
        });
}

// ---- Displays that do not answer

// The X library waits for them without a limit, in this function. The display is given up after 15 seconds
// when it is only being opened, and else after two when C-g was typed elsewhere.
int answering_poll(pollfd* descriptors, nfds_t count, int timeout) asm("poll");
int answering_poll(pollfd* descriptors, nfds_t count, int timeout)
{
    using namespace std::chrono;
    static int waited_for = -1;
    static steady_clock::time_point since;
    device* waiting = nullptr;
    if (count == 1 && timeout < 0)
        for_each_x_device([&](device* d) {
            if (x_data(d) && x_display(d) && ConnectionNumber(x_display(d)) == descriptors->fd)
                waiting = d;
        });
    bool is_x = waiting || (count == 1 && timeout < 0 && current_mode == loss_mode::ask);
    if (is_x && std::exchange(waited_for, descriptors->fd) != descriptors->fd)
        since = steady_clock::now();
    for (;;) {
        int period = is_x ? 200 : timeout;
        timespec limit{period / 1000, period % 1000 * 1000000L};
        int result = ppoll(descriptors, count, period < 0 ? nullptr : &limit, nullptr);
        if (!is_x || result > 0)
            waited_for = -1;
        if (!is_x || result != 0)
            return result;
        auto silence = steady_clock::now() - since;
        if (silence > seconds(2) &&
            (x_is_quit_typed(waiting) ||
             (silence > seconds(15) && (!waiting || !x_data(waiting)->opened))))
            shutdown(descriptors->fd, SHUT_RDWR); // the library takes it for lost
    }
}

// ---- The operations of the console type

template <auto* Operation, class Function = std::remove_pointer_t<decltype(Operation)>>
struct guarded;
template <auto* Operation, class Result, class... Arguments>
struct guarded<Operation, Result (*)(Arguments...)> {
    static inline Result (*original)(Arguments...);

    static void replace(Result (*replacement)(Arguments...))
    {
        if (*Operation != replacement)
            original = std::exchange(*Operation, replacement);
    }
    static Result attempt(Arguments... arguments)
    {
        if constexpr (std::is_void_v<Result>) {
            x_attempt(loss_mode::ask, [&] { original(arguments...); });
        } else {
            Result result{};
            if constexpr (std::is_same_v<Result, Lisp_Object>)
                result = nil;
            x_attempt(loss_mode::ask, [&] { result = original(arguments...); });
            return result;
        }
    }
    static Result create(Arguments... arguments)
    {
        if (!x_attempt(loss_mode::ask, [&] { original(arguments...); }))
            signal_error_formatted("The connection to the X server broke");
    }
    static Result release(Arguments... arguments)
    {
        x_loss_scope scope(loss_mode::ignore);
        return original(arguments...);
    }
};

template <auto*... Operations> static void guard_attempts()
{
    (guarded<Operations>::replace(guarded<Operations>::attempt), ...);
}
template <auto*... Operations> static void guard_creation()
{
    (guarded<Operations>::replace(guarded<Operations>::create), ...);
}
template <auto*... Operations> static void guard_release()
{
    (guarded<Operations>::replace(guarded<Operations>::release), ...);
}

void x_guard_operations()
{
    constexpr console_type_ops& x = x_console_ops;
    guard_creation<&x.device_open_op, &x.frame_create_early_op, &x.frame_create_middle_op,
                   &x.frame_create_late_op, &xbm_format.image_format_instantiate,
                   &cursor_font_format.image_format_instantiate,
                   &font_format.image_format_instantiate, &jpeg_format.image_format_instantiate,
                   &gif_format.image_format_instantiate, &xpm_format.image_format_instantiate,
                   &xface_format.image_format_instantiate,
                   &autodetect_format.image_format_instantiate>();
    guard_release<&x.device_close_op, &x.frame_destroy_op, &x.color_finalize_op,
                  &x.font_finalize_op, &x.image_finalize_op, &x.toolbar_free_frame_op,
                  &x.scrollbar_free_op, &x.menubar_free_frame_op>();
    guard_attempts<
        &x.frame_focus_op, &x.frame_raise_op, &x.frame_lower_op, &x.frame_get_pointer_pos_op,
        &x.frame_set_pointer_pos_op, &x.frame_show_op, &x.frame_hide_op, &x.frame_iconify_op,
        &x.frame_get_property_op, &x.frame_set_properties_op, &x.frame_set_char_size_op,
        &x.frame_set_position_op, &x.frame_iconified_p_op, &x.frame_set_title_op,
        &x.frame_set_icon_name_op, &x.frame_set_pointer_op, &x.frame_set_icon_op,
        &x.frame_popup_menu_op, &x.frame_default_face_op, &x.text_width_op, &x.output_block_op,
        &x.output_vertical_divider_op, &x.clear_to_window_end_op, &x.clear_region_op,
        &x.clear_frame_op, &x.output_begin_op, &x.output_end_op, &x.flash_op, &x.ring_bell_op,
        &x.color_init_op, &x.color_name_valid_op, &x.font_init_op, &x.font_truename_op,
        &x.font_properties_op, &x.font_list_op, &x.image_colorize_op, &x.toolbar_size_changed_op,
        &x.toolbar_visible_changed_op, &x.toolbar_output_frame_op, &x.toolbar_init_frame_op,
        &x.toolbar_output_button_op, &x.toolbar_redraw_frame_op, &x.toolbar_redraw_exposed_op,
        &x.scrollbar_release_op, &x.scrollbar_create_op, &x.scrollbar_width_changed_op,
        &x.scrollbar_height_changed_op, &x.scrollbar_update_values_op,
        &x.scrollbar_update_status_op, &x.scrollbar_pointer_changed_op,
        &x.menubar_update_frame_op>();
}
