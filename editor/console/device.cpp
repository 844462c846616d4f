// The device record, and how devices are made, selected and deleted.

#include "console/device.hpp"

#include "console/console_parts.hpp"
#include "console/device_modes.hpp"
#include "console/event_source.hpp"
#include "console/start_up_steps.hpp"
#include "console/stream_console.hpp"
#include "console/tty_console.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "core/shared_symbols.hpp"
#include "display/change_flags.hpp"
#include "display/face.hpp"
#include "display/frame.hpp"
#include "display/scrollbar.hpp"
#include "display/specifier.hpp"
#include "display/toolbar.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"
#include "lisp/suspension.hpp"

#include <csignal>

volatile int async_device_change_count;

static Lisp_Object create_device_hook, delete_device_hook;

static constinit struct {
    symbol_global devicep{"devicep"}, device_live_p{"device-live-p"}, framep{"framep"},
        frame_live_p{"frame-live-p"}, grayscale{"grayscale"}, mono{"mono"}, popup{"popup"},
        call_with_condition_handler{"call-with-condition-handler"},
        really_early_error_handler{"really-early-error-handler"}, utf_8_locale_p{"utf-8-locale-p"};
} symbols;

// ---- The record type

template <class Function> static void for_each_field(device* d, Function function)
{
    for (Lisp_Object* field :
         {&d->name, &d->connection, &d->canonical_connection, &d->frame_list, &d->console,
          &d->selected_frame, &d->focus_frame, &d->focus_selected_frame, &d->focus_given_frame,
          &d->device_class, &d->tag_matches, &d->color_cache, &d->font_cache,
          &d->image_instance_cache})
        function(*field);
}

static Lisp_Object mark_device(Lisp_Object x, mark_function mark)
{
    device* d = as<device>(x);
    for_each_field(d, mark);
    if (d->ops->device_mark_op)
        d->ops->device_mark_op(d, mark);
    return nil;
}

static void print_device(Lisp_Object x, Lisp_Object target, bool)
{
    const device* d = as<device>(x);
    print_connected_record("device", d, d->ops, d->name, d->connection, target);
}

constinit record_type_pair device::type{{.type_name = "device",
                                         .mark_method = mark_device,
                                         .print_method = print_device,
                                         .fixed_size = sizeof(device)}};

static device* allocate_device_record(Lisp_Object console)
{
    device* d = new_lcrecord_of<device>();
    for_each_field(d, [](Lisp_Object& field) { field = nil; });
    d->ops = as<::console>(console)->ops;
    d->console = console;
    d->color_cache = new_hashtable(20, hash_weakness::key, hash_test::equal);
    d->font_cache = new_hashtable(20, hash_weakness::key, hash_test::equal);
    d->image_instance_cache = new_hashtable(5, hash_weakness::none, hash_test::eq);
    d->input_descriptor = -1;
    return d;
}

// ---- Arguments and properties

static device* device_argument(Lisp_Object x)
{
    if (!is<device>(x))
        signal_wrong_type(symbols.devicep, x);
    return as<device>(x);
}

static device* live_device_argument(Lisp_Object x)
{
    device* d = device_argument(x);
    if (!d->live())
        signal_wrong_type(symbols.device_live_p, x);
    return d;
}

Lisp_Object dfw_device(Lisp_Object x)
{
    if (is_window(x))
        x = as<window>(x)->owner_frame;
    if (is_frame(x))
        x = as<frame>(x)->owner_device;
    return is<device>(x) ? x : nil;
}

static Lisp_Object selected_device_or_nil()
{
    const console* c = selected_console_or_null();
    return c ? c->selected_device : nil;
}

device* resolve_device_arg(Lisp_Object x)
{
    if (x == nil)
        x = selected_device_or_nil();
    else if (is_frame(x))
        x = as<frame>(x)->owner_device;
    return live_device_argument(x);
}

// (devicep OBJECT)
// Return t if OBJECT is a device, deleted or not.
static Lisp_Object devicep(Lisp_Object object)
{
    return box_bool(is<device>(object));
}

// (device-live-p OBJECT)
// Return t if OBJECT is a device that has not been deleted.
static Lisp_Object device_live_p(Lisp_Object object)
{
    return box_bool(is<device>(object) && as<device>(object)->live());
}

// (dfw-device OBJECT)
// Return the device of OBJECT, a device, frame or window; nil for anything else.
static Lisp_Object dfw_device_of(Lisp_Object object)
{
    return dfw_device(object);
}

// (device-name &optional DEVICE)
// Return the name of DEVICE, or nil.
static Lisp_Object device_name(Lisp_Object device)
{
    return resolve_device_arg(device)->name;
}

// (device-connection &optional DEVICE)
// Return what DEVICE is connected to.
// That is the file name of a terminal, "stdio", or the name of a screen.
static Lisp_Object device_connection(Lisp_Object device)
{
    return resolve_device_arg(device)->connection;
}

// (device-console &optional DEVICE)
// Return the console of DEVICE.
static Lisp_Object device_console(Lisp_Object device)
{
    return resolve_device_arg(device)->console;
}

// (device-frame-list &optional DEVICE)
// Return a list of the frames on DEVICE.
static Lisp_Object device_frame_list(Lisp_Object device)
{
    return copy_sequence(resolve_device_arg(device)->frame_list);
}

// ---- Classes, measures and output

static bool is_device_class(Lisp_Object x)
{
    return x == shared.color || x == symbols.grayscale || x == symbols.mono;
}

// (valid-device-class-p CLASS)
// Return t if CLASS is a class of devices: `color', `grayscale' or `mono'.
static Lisp_Object valid_device_class_p(Lisp_Object device_class)
{
    return box_bool(is_device_class(device_class));
}

// (device-class-list)
// Return a list of all classes of devices.
static Lisp_Object device_class_list()
{
    return list_of_three(shared.color, symbols.grayscale, symbols.mono);
}

// (device-class &optional DEVICE)
// Return whether DEVICE shows colours (`color'), shades (`grayscale') or neither (`mono').
static Lisp_Object device_class(Lisp_Object device)
{
    return resolve_device_arg(device)->device_class;
}

// (set-device-class DEVICE CLASS)
// Set whether the terminal DEVICE shows colours (`color'), shades (`grayscale') or neither (`mono').
static Lisp_Object set_device_class(Lisp_Object device, Lisp_Object device_class)
{
    ::device* d = resolve_device_arg(device);
    if (d->ops != &tty_console_type)
        signal_error_with_object("Cannot change the class of this device", to_lisp(d));
    if (!is_device_class(device_class))
        signal_error_with_object("Must be color, mono, or grayscale", device_class);
    d->device_class = device_class;
    return nil;
}

static Lisp_Object measure(Lisp_Object device, int (*console_type_ops::*operation)(::device*))
{
    ::device* d = resolve_device_arg(device);
    int value = d->ops->*operation ? (d->ops->*operation)(d) : 0;
    return value > 0 ? box_int(value) : nil;
}

// (device-pixel-width &optional DEVICE)
// Return the width of DEVICE in pixels, or in columns for a terminal; nil if it is not known.
static Lisp_Object device_pixel_width(Lisp_Object device)
{
    return measure(device, &console_type_ops::device_pixel_width_op);
}

// (device-pixel-height &optional DEVICE)
// Return the height of DEVICE in pixels, or in rows for a terminal; nil if it is not known.
static Lisp_Object device_pixel_height(Lisp_Object device)
{
    return measure(device, &console_type_ops::device_pixel_height_op);
}

// (device-mm-width &optional DEVICE)
// Return the width of DEVICE in millimetres; nil when it is not known.
static Lisp_Object device_mm_width(Lisp_Object device)
{
    return measure(device, &console_type_ops::device_mm_width_op);
}

// (device-mm-height &optional DEVICE)
// Return the height of DEVICE in millimetres; nil when it is not known.
static Lisp_Object device_mm_height(Lisp_Object device)
{
    return measure(device, &console_type_ops::device_mm_height_op);
}

// (device-bitplanes &optional DEVICE)
// Return how many bits each pixel of DEVICE has; nil when that is not known.
static Lisp_Object device_bitplanes(Lisp_Object device)
{
    return measure(device, &console_type_ops::device_bitplanes_op);
}

// (device-color-cells &optional DEVICE)
// Return how many colours DEVICE can show at the same time; nil when that is not known.
static Lisp_Object device_color_cells(Lisp_Object device)
{
    return measure(device, &console_type_ops::device_color_cells_op);
}

// (device-baud-rate &optional DEVICE)
// Return the speed of the line to DEVICE in bits per second.
static Lisp_Object device_baud_rate(Lisp_Object device)
{
    return box_int(resolve_device_arg(device)->baud_rate);
}

// (set-device-baud-rate DEVICE RATE)
// Assume that the line to DEVICE transmits RATE bits per second.
// Return RATE.
static Lisp_Object set_device_baud_rate(Lisp_Object device, Lisp_Object rate)
{
    ::device* d = resolve_device_arg(device);
    check_integer(rate);
    d->baud_rate = unbox_int(rate);
    return rate;
}

void ring_device_bell(device* d, int volume, int pitch, int duration)
{
    d->ops->ring_bell_op(d, volume, pitch, duration);
}

bool flash_device(device* d)
{
    return d->ops->flash_op(d);
}

void write_to_device(Lisp_Object device, bool standard_output, const char* text, int length)
{
    const ::device* d = resolve_device_arg(device);
    const console* c = as<console>(d->console);
    if (d->ops == &stream_console_type) {
        const stream_console_data* streams = stream_data(c);
        print_bytes_to_stdio(standard_output ? streams->output : streams->error, text, length);
    } else if (d->ops == &tty_console_type) {
        tty_write_foreign_text(c, text, length);
        if (tty_data(c)->is_stdio && length > 0)
            stdout_line_unfinished = text[length - 1] != '\n';
    } else {
        signal_error_with_object("Must be tty or stream device", device);
    }
}

// ---- Selected devices and frames

void set_selected_device_raw(Lisp_Object device)
{
    if (device == selected_device_or_nil())
        return;
    Lisp_Object console = as<::device>(device)->console;
    as<::console>(console)->selected_device = device;
    set_selected_console_raw(console);
}

void set_device_selected_frame_raw(device* d, Lisp_Object frame)
{
    d->selected_frame = frame;
    if (frame != nil && !as<::frame>(frame)->minibuffer_only())
        set_console_last_nonminibuf_frame(as<console>(d->console), frame);
}

// (selected-device &optional CONSOLE)
// Return the selected device of CONSOLE.
// CONSOLE is by default the selected console.
static Lisp_Object selected_device(Lisp_Object console)
{
    if (console == nil)
        return selected_device_or_nil();
    return resolve_console_arg(console)->selected_device;
}

// (select-device DEVICE)
// Select the window that was last selected on DEVICE.
Lisp_Object select_device(Lisp_Object device)
{
    const ::device* d = live_device_argument(device);
    if (d->selected_frame == nil)
        signal_error_formatted("Can't select a device with no frames");
    select_window(frame_selected_window(d->selected_frame));
    return nil;
}

// (set-device-selected-frame DEVICE FRAME)
// Make FRAME the selected frame of DEVICE.
// Return FRAME.
static Lisp_Object set_device_selected_frame(Lisp_Object device, Lisp_Object frame)
{
    ::device* d = live_device_argument(device);
    if (frame == nil)
        signal_wrong_type(symbols.framep, frame);
    resolve_frame_arg(frame);
    if (as<::frame>(frame)->owner_device != device)
        signal_error_formatted("In `set-device-selected-frame', FRAME is not on DEVICE");
    if (device == selected_device_or_nil())
        select_window(frame_selected_window(frame));
    else
        set_device_selected_frame_raw(d, frame);
    return frame;
}

// ---- Finding and making devices

static Lisp_Object find_device_of_type(const console_type_ops* type, Lisp_Object connection)
{
    if (type->device_conn_canon_op)
        connection = type->device_conn_canon_op(connection, errb_mode::quiet);
    Lisp_Object found = nil;
    for_each_device([&](device* d) {
        if (found == nil && connection != unbound_marker && d->ops == type &&
            equal(d->canonical_connection, connection) != nil)
            found = to_lisp(d);
    });
    return found;
}

// (find-device CONNECTION &optional TYPE)
// Return the device that is open on CONNECTION, or nil.
// With TYPE, ignore devices of other kinds.
static Lisp_Object find_device(Lisp_Object connection, Lisp_Object type)
{
    if (type != nil)
        return find_device_of_type(lookup_console_type(type, errb_mode::signal), connection);
    Lisp_Object found = nil;
    for_every_console_type([&](const console_type_ops* ops) {
        if (found == nil)
            found = find_device_of_type(ops, connection);
    });
    return found;
}

// (get-device CONNECTION &optional TYPE)
// Like `find-device', but signal an error if there is none.
static Lisp_Object get_device(Lisp_Object connection, Lisp_Object type)
{
    Lisp_Object found = find_device(connection, type);
    if (found != nil)
        return found;
    if (type == nil)
        signal_error_with_object("No such device", connection);
    signal_error_with_two_objects("No such device", type, connection);
}

static Lisp_Object restore_inhibit_quit(Lisp_Object saved)
{
    return inhibit_quit = saved;
}

// Whether the selected frame can show a warning.
static bool user_has_frame()
{
    Lisp_Object frame = selected_frame();
    return frame != nil && !is_stream_frame(as<::frame>(frame));
}

void run_device_init_function(Lisp_Object function, Lisp_Object argument_or_nil)
{
    int depth = binding_depth();
    push_unwind_handler(restore_gc_forbidden, box_int(gc_forbidden));
    push_unwind_handler(restore_inhibit_quit, inhibit_quit);
    gc_forbidden = 1;
    inhibit_quit = t;
    if (user_has_frame())
        call_suppressing_errors(nil, shared.frame, errb_mode::warn, [=] {
            return argument_or_nil == nil ? call_lisp(function)
                                          : call_lisp(function, argument_or_nil);
        });
    else if (argument_or_nil == nil)
        call_lisp(symbols.call_with_condition_handler, symbols.really_early_error_handler,
                  function);
    else
        call_lisp(symbols.call_with_condition_handler, symbols.really_early_error_handler, function,
                  argument_or_nil);
    unwind_to_depth(depth);
}

bool locale_is_utf_8()
{
    return as_symbol(symbols.utf_8_locale_p).function != unbound_marker &&
           call_lisp(symbols.utf_8_locale_p) != nil;
}

static bool is_first_on_display(const console_type_ops* ops)
{
    bool first = ops->console_type_symbol == shared.x;
    for_each_device([&](const device* d) { first &= d->ops != ops; });
    return first;
}

static void initialize_looks(device* d, bool first_on_display)
{
    if (first_on_display) {
        init_global_faces();
        init_global_scrollbars(d);
        init_global_toolbars(d);
    }
    init_device_faces(d);
    init_device_scrollbars(d);
    init_device_toolbars(d);
}

// Deletes the console of a device that could not be opened. Otherwise, the next attempt would find it.
static Lisp_Object remove_console_without_devices(Lisp_Object console)
{
    if (as<::console>(console)->device_list == nil)
        remove_console(as<::console>(console), true, true, false);
    return nil;
}

// (make-device TYPE CONNECTION &optional PROPS)
// Return the device of kind TYPE for CONNECTION, opening it if necessary.
// TYPE is `tty', `x' or `stream'. CONNECTION is the file name of a terminal
// (nil for the one that the editor was started on) or the name of a display.
// The property list PROPS may give a `name', and for a terminal its
// `terminal-type' and the number of its `controlling-process'.
Lisp_Object make_device(Lisp_Object type, Lisp_Object connection, Lisp_Object props)
{
    int depth = binding_depth();
    console_type_ops* ops = lookup_console_type(type, errb_mode::quiet);
    if (!ops)
        signal_error_with_object("Invalid device type", type);
    Lisp_Object device = find_device(connection, type);
    if (device != nil)
        return device;
    bool first_on_display = is_first_on_display(ops);
    Lisp_Object name = plist_lookup(&props, shared.name, false, errb_mode::signal);
    if (name == unbound_marker)
        name = nil;
    if (name != nil)
        check_string(name);
    Lisp_Object console = nil;
    gc_protect guard(device, console, name, connection, props);

    console = find_or_make_console(
        name, type,
        ops->device_conn_to_console_conn_op
            ? ops->device_conn_to_console_conn_op(connection, errb_mode::signal)
            : connection,
        props);
    push_unwind_handler(remove_console_without_devices, console);
    ::console* c = as<::console>(console);
    if (ops->console_wants_input_op(c))
        watch_console_input(c);
    ::device* d = allocate_device_record(console);
    device = to_lisp(d);
    d->name = name;
    d->connection = ops->device_conn_semicanon_op
                        ? ops->device_conn_semicanon_op(connection, errb_mode::signal)
                        : connection;
    d->canonical_connection = ops->device_conn_canon_op
                                  ? ops->device_conn_canon_op(connection, errb_mode::signal)
                                  : connection;
    if (ops->device_open_op)
        ops->device_open_op(d, props);
    c->device_list = nconc_two(c->device_list, list_of_one(device));
    clear_marked_everywhere();
    initialize_looks(d, first_on_display);
    if (ops->device_open_finish_op)
        ops->device_open_finish_op(d, props);
    if (c->selected_device == nil)
        c->selected_device = device;
    compute_device_tag_matches(d);
    return unwind_to_depth(depth, device);
}

// ---- Deleting devices

Lisp_Object find_other_device(device* d, bool on_same_console)
{
    Lisp_Object stream = nil, better = nil;
    for_each_device([&](device* other) {
        if (other == d || other->selected_frame == nil ||
            (on_same_console && other->console != d->console))
            return;
        Lisp_Object& place = other->ops == &stream_console_type ? stream : better;
        if (place == nil)
            place = to_lisp(other);
    });
    return better != nil ? better : stream;
}

static Lisp_Object find_frame_off_device(device* d)
{
    return find_frame_if(
        [](Lisp_Object x, void* device) {
            const frame* f = as<frame>(x);
            return !f->minibuffer_only() && device_of(f) != device;
        },
        d);
}

static bool has_no_minibuffer(frame* f)
{
    return !f->has_minibuffer;
}
static bool is_popup(frame* f)
{
    Lisp_Object value = plist_lookup(&f->prop_list, symbols.popup, true, errb_mode::quiet);
    return value != unbound_marker && value != nil;
}
static bool is_any(frame*)
{
    return true;
}

static frame* first_frame(device* d, bool (*matches)(frame*))
{
    for (Lisp_Object rest = d->frame_list; is_cons(rest); rest = cdr_of(rest))
        if (matches(as<frame>(car_of(rest))))
            return as<frame>(car_of(rest));
    return nullptr;
}

static void delete_frames(device* d, bool (*matches)(frame*), bool from_io_error)
{
    while (frame* f = d->live() ? first_frame(d, matches) : nullptr)
        delete_frame_core(f, true, true, from_io_error);
}

void delete_frames_without_minibuffer(device* d, bool from_io_error)
{
    delete_frames(d, has_no_minibuffer, from_io_error);
}

static void remove_device_with_frames(device* d, bool from_io_error)
{
    Lisp_Object device = to_lisp(d);
    console* c = as<console>(d->console);
    device_restore_modes(d);
    // A frame can't be deleted while another frame uses its minibuffer, or while it has pop-ups.
    for (auto matches : {has_no_minibuffer, is_popup, is_any})
        delete_frames(d, matches, from_io_error);
    if (!d->live()) // a hook has deleted it
        return;
    d->selected_frame = nil;
    Lisp_Object next = c->selected_device == device ? find_other_device(d, true) : nil;
    if (next != nil)
        select_device(next);
    if (d->ops->device_close_op)
        d->ops->device_close_op(d);
    c->device_list = delq_unchecked(device, c->device_list);
    if (c->selected_device == device)
        c->selected_device = car(c->device_list);
    clear_marked_everywhere();
    d->ops = &dead_console_type;
}

void remove_device(device* d, bool force, bool from_console, bool from_io_error)
{
    if (!d->live())
        return;
    Lisp_Object device = to_lisp(d), console = d->console;
    gc_protect guard(device, console);
    ::console* c = as<::console>(console);
    if (!from_console && (cdr(c->device_list) == nil || find_frame_off_device(d) == nil)) {
        remove_console(c, force, false, from_io_error);
        return;
    }
    int depth = binding_depth();
    begin_no_quit_check(); // quitting halfway would leave a useless device
    remove_device_with_frames(d, from_io_error);
    unwind_to_depth(depth);
}

Lisp_Object device_io_error_delete(Lisp_Object device)
{
    remove_device(as<::device>(device), true, false, true);
    return nil;
}

// (delete-device DEVICE &optional FORCE)
// Delete DEVICE with its frames, and its console if that has no other device.
// If no other frame is left, signal an error, or with FORCE end the editor.
static Lisp_Object delete_device(Lisp_Object device, Lisp_Object force)
{
    remove_device(device_argument(device), force != nil, false, false);
    return nil;
}

// ---- Changes of size

void apply_async_device_changes()
{
    int seen = async_device_change_count;
    for_every_console_type([](const console_type_ops* ops) {
        if (ops->device_async_change_op)
            ops->device_async_change_op();
    });
    // If the size has changed again meanwhile, the next call applies that change.
    sigset_t size_change, saved;
    sigemptyset(&size_change);
    sigaddset(&size_change, SIGWINCH);
    sigprocmask(SIG_BLOCK, &size_change, &saved);
    if (async_device_change_count == seen)
        async_device_change_count = 0;
    sigprocmask(SIG_SETMASK, &saved, nullptr);
}

// ---- Start-up

constinit primitive device_primitives[] = {
    {"devicep", devicep},
    {"device-live-p", device_live_p},
    {"dfw-device", dfw_device_of},
    {"device-name", device_name, required(0)},
    {"device-connection", device_connection, required(0)},
    {"device-console", device_console, required(0)},
    {"device-frame-list", device_frame_list, required(0)},
    {"valid-device-class-p", valid_device_class_p},
    {"device-class-list", device_class_list},
    {"device-class", device_class, required(0)},
    {"set-device-class", set_device_class},
    {"device-pixel-width", device_pixel_width, required(0)},
    {"device-pixel-height", device_pixel_height, required(0)},
    {"device-mm-width", device_mm_width, required(0)},
    {"device-mm-height", device_mm_height, required(0)},
    {"device-bitplanes", device_bitplanes, required(0)},
    {"device-color-cells", device_color_cells, required(0)},
    {"device-baud-rate", device_baud_rate, required(0)},
    {"set-device-baud-rate", set_device_baud_rate},
    {"selected-device", selected_device, required(0)},
    {"select-device", select_device},
    {"set-device-selected-frame", set_device_selected_frame},
    {"find-device", find_device, required(1)},
    {"get-device", get_device, required(1)},
    {"make-device", make_device, required(2)},
    {"delete-device", delete_device, required(1)},
};

constinit forwarded_variable device_hooks[] = {
    // Functions to call with a new device, once its first frame is there.
    {"create-device-hook", create_device_hook},
    // Functions to call with a device whose last frame is about to be deleted.
    {"delete-device-hook", delete_device_hook},
};

void register_symbols_device()
{
    define_symbol_globals(symbols);
    define_primitives(device_primitives);
}

void register_variables_device()
{
    create_device_hook = delete_device_hook = nil;
    async_device_change_count = 0;
    define_forwarded_variables(device_hooks);
}
