// The event source for X displays. The toolkit's main loop watches the displays, the descriptors of
// terminals and processes, and timeouts. The resulting events wait here for the command loop.

#include "console/command_builder.hpp"
#include "console/event_source.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "system/process.hpp"
#include "system/signals.hpp"
#include "system/timer_queue.hpp"
#include "widgets/menu_widget.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_resources.hpp"
#include "x11/x_selection.hpp"

#include <algorithm>
#include <sys/time.h>
#include <utility>

XtAppContext x_application_context;

static struct {
    Lisp_Object head, tail; // converted events, oldest first
} x_dispatch_queue;

void x_queue_event(Lisp_Object event)
{
    event_chain_append(event, &x_dispatch_queue.head, &x_dispatch_queue.tail);
}

void x_widget_event_handler(Widget, XtPointer, XEvent* event, Boolean*)
{
    Lisp_Object converted = make_event();
    if (x_event_to_editor_event(event, as_event(converted)))
        x_queue_event(converted);
    else
        deallocate_event(converted);
}

void x_queue_user_event(Lisp_Object channel, Lisp_Object function, Lisp_Object object)
{
    Lisp_Object made = make_event();
    event* e = as_event(made);
    e->type_code = event_type_code::misc_user;
    e->channel = channel;
    e->misc_user = {function, object};
    x_queue_event(made);
}

// ---- Descriptors of terminals and processes

struct watched_descriptor {
    Lisp_Object source; // a live console or process; nil: not watched
    XtInputId input;
    bool ready; // there is input that has not become an event yet

    bool is_process() const { return is<process>(source); }
};

static watched_descriptor watched[MAXDESC];
static int ready_terminals, ready_processes, signal_wakeups;

static int& ready_count(const watched_descriptor& w)
{
    return w.is_process() ? ready_processes : ready_terminals;
}

static void x_input_ready_callback(XtPointer closure, int* descriptor, XtInputId*)
{
    if (!closure) {
        ++signal_wakeups;
        empty_signal_event_pipe();
        return;
    }
    auto* w = static_cast<watched_descriptor*>(closure);
    if (!has_input(*descriptor))
        return;
    // Stop watching the descriptor until its input becomes an event, or it would keep the toolkit busy.
    XtRemoveInput(w->input);
    w->ready = true;
    ++ready_count(*w);
}

static XtPointer read_condition()
{
    return reinterpret_cast<XtPointer>(XtInputReadMask);
}

static void watch(watched_descriptor& w)
{
    w.ready = false;
    w.input = XtAppAddInput(x_application_context, int(&w - watched), read_condition(),
                            x_input_ready_callback, &w);
}

static void start_watching(int descriptor, Lisp_Object source)
{
    watched_descriptor& w = watched[descriptor];
    lisp_assert(w.source == nil);
    w.source = source;
    watch(w);
}

static void take_ready(watched_descriptor& w)
{
    int& count = ready_count(w);
    lisp_assert(count > 0);
    --count;
    watch(w);
}

static void stop_watching(int descriptor)
{
    watched_descriptor& w = watched[descriptor];
    lisp_assert(w.source != nil);
    if (w.ready)
        take_ready(w);
    XtRemoveInput(w.input);
    w = {nil, 0, false};
}

// An X console has no descriptor of its own: its keys come with the events of its display.
static bool has_descriptor(const console* c)
{
    return c->ops != &x_console_ops;
}

static void x_watch_console(console* c)
{
    if (has_descriptor(c))
        start_watching(fd_masks_add_console(c), to_lisp(c));
}
static void x_unwatch_console(console* c)
{
    if (has_descriptor(c))
        stop_watching(fd_masks_remove_console(c));
}
static void x_watch_process(process* p)
{
    start_watching(fd_masks_add_process(p), to_lisp(p));
}
static void x_unwatch_process(process* p)
{
    stop_watching(fd_masks_remove_process(p));
}

// ---- Timers
//
// The toolkit may mix up timers for the same moment. So it only measures the time until the first one.

static timer_node* timers;
static XtIntervalId interval; // 0: none
static bool first_timer_is_due;

static void end_interval(XtPointer, XtIntervalId*)
{
    interval = 0;
    first_timer_is_due = true;
}

static void begin_interval()
{
    first_timer_is_due = false;
    if (interval)
        XtRemoveTimeOut(std::exchange(interval, 0));
    if (timeval left; timer_queue_time_left(timers, &left)) {
        long wait = left.tv_sec * 1000 + (left.tv_usec + 999) / 1000; // no timer may be early
        interval =
            XtAppAddTimeOut(x_application_context, std::max(wait, 1L), end_interval, nullptr);
    }
}

static int x_add_timeout(int64_t seconds, int microseconds)
{
    int id = timer_queue_insert(&timers, seconds, microseconds);
    begin_interval();
    return id;
}

static void x_remove_timeout(int id)
{
    timer_queue_remove(&timers, id);
    begin_interval();
}

// After a timer, processes come before the next timer. Otherwise, timers with slow functions would block processes.
static bool timer_was_last;

static void take_first_timer(event* e)
{
    timer_was_last = true;
    e->type_code = event_type_code::timeout;
    e->timeout = {timer_queue_pop(&timers), 0, nil, nil};
    begin_interval();
}

// ---- The next event

static void let_toolkit_work()
{
    XtInputMask pending = XtAppPending(x_application_context);
    if (pending & XtIMXEvent) {
        XtAppProcessEvent(x_application_context, XtIMXEvent);
        return;
    }
    if (std::exchange(timer_was_last, false) && (pending & XtIMAlternateInput)) {
        XtAppProcessEvent(x_application_context, XtIMAlternateInput);
        return;
    }
    for_each_x_device([](const device* d) {
        if (x_data(d) && x_data(d)->opened)
            XFlush(x_display(d));
    });
    XtAppProcessEvent(x_application_context, XtIMAll);
}

static bool take_terminal_key(event* e)
{
    for (int descriptor = 0; descriptor < MAXDESC; ++descriptor) {
        watched_descriptor& w = watched[descriptor];
        if (!w.ready || w.is_process())
            continue;
        take_ready(w);
        if (read_key_event_from_fd(e, as<console>(w.source)))
            return true;
        // The terminal may be gone. Make x_next_event() return, so that the command loop can handle that.
        ++signal_wakeups;
    }
    return false;
}

static void take_process_event(event* e)
{
    auto* w = std::find_if(std::begin(watched), std::end(watched),
                           [](const watched_descriptor& w) { return w.ready && w.is_process(); });
    lisp_assert(w != std::end(watched));
    take_ready(*w);
    e->type_code = event_type_code::process;
    e->process.process = w->source;
}

static void x_next_event(event* e)
{
    while (x_dispatch_queue.head == nil) {
        if (ready_terminals > 0) {
            if (take_terminal_key(e))
                return;
        } else if (first_timer_is_due) {
            return take_first_timer(e);
        } else if (signal_wakeups > 0) {
            // An event without effect, after which the command loop handles the signal.
            signal_wakeups = 0;
            e->type_code = event_type_code::eval;
            e->eval = {intern_zstring("identity"), nil};
            return;
        } else if (ready_processes > 0) {
            return take_process_event(e);
        } else {
            x_attempt(loss_mode::wait, let_toolkit_work);
        }
    }
    Lisp_Object first = event_chain_pop(&x_dispatch_queue.head, &x_dispatch_queue.tail);
    copy_event(first, to_lisp(e));
    deallocate_event(first);
}

// ---- Pending input

static bool queue_has_event(bool user_only)
{
    for (Lisp_Object x = x_dispatch_queue.head; x != nil; x = as_event(x)->next)
        if (!user_only || command_event_type_p(as_event(x)))
            return true;
    return false;
}

static bool x_input_pending(bool user_only)
{
    static int seen_signals;
    if (queue_has_event(user_only) ||
        select_input_descriptors(input_descriptor_masks.mask_console) > 0)
        return true;
    XtInputMask pending = 0;
    auto look = [&] { pending = XtAppPending(x_application_context); };
    if (!user_only && (select_input_descriptors(input_descriptor_masks.mask_process) > 0 ||
                       (x_attempt(loss_mode::wait, look) && (pending & XtIMTimer))))
        return true;
    if (input_signal_count == seen_signals)
        return false;
    int signals = input_signal_count;
    while (x_attempt(loss_mode::wait, look) && (pending & XtIMXEvent)) {
        x_attempt(loss_mode::wait, [] { XtAppProcessEvent(x_application_context, XtIMXEvent); });
        // Leave the other events for later: a menu must not open before the command loop has handled earlier clicks.
        if (queue_has_event(user_only))
            return true;
    }
    seen_signals = signals;
    return false;
}

// ---- The quit character, while Lisp code runs

struct quit_search {
    const device* d;
    bool critical;
};

// Return -1 if the key has no character.
static int character_of_key(XKeyEvent key)
{
    if (key.state & ControlMask)
        key.state &= ~unsigned(LockMask);
    char text[8];
    KeySym plain = NoSymbol;
    XLookupString(&key, text, sizeof text, &plain, nullptr);
    Lisp_Object keysym = x_keysym_to_lisp(plain, true);
    if (is_integer(keysym))
        return unbox_int(keysym);
    for (const named_key& row : named_keys)
        if (keysym == row.keysym)
            return row.character;
    return -1;
}

static Bool x_quit_char_predicate(Display*, XEvent* event, XPointer argument)
{
    auto* search = reinterpret_cast<quit_search*>(argument);
    if (event->type != KeyPress || !x_frame_of_any_window(search->d, event->xany.window))
        return False;
    const x_keyboard& keyboard = x_data(search->d)->keyboard;
    unsigned state = event->xkey.state;
    if (state &
        (keyboard.meta_mask | keyboard.hyper_mask | keyboard.super_mask | keyboard.alt_mask))
        return False;
    int character = character_of_key(event->xkey);
    if (character < 0)
        return False;
    bool control = state & ControlMask;
    if (control && (character < 'A' || character > 'Z'))
        character &= 31;
    int quit_char = as<console>(search->d->console)->quit_char;
    if (character == quit_char)
        return True;
    // With Shift, the quit character also stops code that prevents normal quitting.
    search->critical = control && (character & 31) == quit_char;
    return search->critical;
}

static void close_menu(Lisp_Object x)
{
    const device* d = as<device>(x);
    if (x_data(d))
        x_attempt(loss_mode::ask, [=] { xzw_menu_close_open(x_display(d)); });
}

static void look_for_quit_on_display(const device* d)
{
    if (!x_data(d) || !x_data(d)->opened || x_data(d)->lost)
        return;
    XEvent found;
    quit_search search{d, false};
    XEventsQueued(x_display(d), QueuedAfterReading);
    if (XCheckIfEvent(x_display(d), &found, x_quit_char_predicate,
                      reinterpret_cast<XPointer>(&search))) {
        quit_flag = search.critical ? Lisp_Object(shared.critical) : t;
        x_data(d)->sticky = {.was_used = true};
        // The key also closes an open menu, but later: the running Lisp code may be filling it.
        if (xzw_menu_is_open(x_display(d)))
            queue_magic_eval_event(close_menu, to_lisp(d));
    }
}

void x_poll_for_quit(const device* silent)
{
    for_each_console([=](console* c) {
        if (!c->input_watched)
            return;
        if (has_descriptor(c)) {
            // Keys of a terminal must not come between the bytes of a letter.
            if (c->ops == &tty_console_type && !key_continues_letter(x_dispatch_queue.head))
                look_for_quit_on_terminal(c);
            return;
        }
        for (Lisp_Object d = c->device_list; is_cons(d); d = cdr_of(d))
            if (as<device>(car_of(d)) != silent)
                x_attempt(loss_mode::wait,
                          [=] { look_for_quit_on_display(as<device>(car_of(d))); });
    });
}

// ---- Start-up

static constinit event_source_ops x_event_source{
    .es_input_pending_op = x_input_pending,
    .es_next_event_op = x_next_event,
    .es_magic_event_op = x_dispatch_magic_event,
    .es_add_timer_op = x_add_timeout,
    .es_remove_timer_op = x_remove_timeout,
    .es_watch_console_op = x_watch_console,
    .es_unwatch_console_op = x_unwatch_console,
    .es_watch_process_op = x_watch_process,
    .es_unwatch_process_op = x_unwatch_process,
    .es_poll_quit_op = [] { x_poll_for_quit(nullptr); },
};

void register_variables_x_event()
{
    x_dispatch_queue = {nil, nil};
    register_static_root(&x_dispatch_queue.head);
    magic_event_type_name = [](const event* e) { return x_event_type_name(int(e->magic_data[0])); };
    define_x_event_variables();
    define_x_keyboard_variables();
}

static void register_pixel_converter()
{
    static XtConvertArgRec arguments[] = {
        {XtWidgetBaseOffset, reinterpret_cast<XtPointer>(XtOffsetOf(WidgetRec, core.screen)),
         sizeof(Screen*)},
        {XtWidgetBaseOffset, reinterpret_cast<XtPointer>(XtOffsetOf(WidgetRec, core.colormap)),
         sizeof(Colormap)},
    };
    XtAppSetTypeConverter(x_application_context, XtRString, XtRPixel, x_string_to_pixel_converter,
                          arguments, XtNumber(arguments), XtCacheByDisplay,
                          x_free_pixel_destructor);
}

void x_event_init_toolkit()
{
    std::fill(std::begin(watched), std::end(watched), watched_descriptor{nil, 0, false});
    ready_terminals = ready_processes = signal_wakeups = 0;
    timers = nullptr;
    interval = 0;
    first_timer_is_due = false;
    if (!initialized)
        return;
    if (!noninteractive)
        current_event_source = &x_event_source;
    XtToolkitInitialize();
    x_application_context = XtCreateApplicationContext();
    XtAppSetFallbackResources(x_application_context, const_cast<String*>(x_fallback_resources));
    x_selection_timeout = int(XtAppGetSelectionTimeout(x_application_context) / 1000);
    XSetErrorHandler(x_protocol_error_handler);
    x_watch_connections();
    XtAppAddInput(x_application_context, signal_event_pipe_read_end(), read_condition(),
                  x_input_ready_callback, nullptr);
    register_pixel_converter();
}
