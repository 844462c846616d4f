// The console record, and how consoles are made, selected and deleted.

#include "console/console.hpp"

#include "console/command_builder.hpp"
#include "console/console_parts.hpp"
#include "console/event_source.hpp"
#include "console/keymap.hpp"
#include "console/start_up_steps.hpp"
#include "console/stream_console.hpp"
#include "console/tty_console.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/printer.hpp"

#include <cstdio>

Lisp_Object console_list_value, selected_console_value;

static Lisp_Object create_console_hook, delete_console_hook;

static constinit struct {
    symbol_global consolep{"consolep"}, console_live_p{"console-live-p"},
        save_buffers_kill_quill{"save-buffers-kill-quill"};
} symbols;

// ---- The record type

static Lisp_Object mark_console(Lisp_Object x, mark_function mark)
{
    console* c = as<console>(x);
    for (Lisp_Object& slot : slots_of(c))
        mark(slot);
    if (c->ops->console_mark_op)
        c->ops->console_mark_op(c, mark);
    return nil;
}

void print_connected_record(const char* kind, const lcrecord_head* record,
                            const console_type_ops* ops, Lisp_Object name, Lisp_Object connection,
                            Lisp_Object target)
{
    refuse_to_print_readably(
        std::string(kind) + " " + (is_string(name) ? as_string(name).data : "nil"), record);
    print_c_text("#<", target);
    print_c_text(ops->console_type_name, target);
    print_c_text("-", target);
    print_c_text(kind, target);
    if (ops != &dead_console_type) {
        print_c_text(" on ", target);
        print_object(connection, target, true);
    }
    print_end_with_id(record, target);
}

static void print_console(Lisp_Object x, Lisp_Object target, bool)
{
    const console* c = as<console>(x);
    print_connected_record("console", c, c->ops, c->name, c->connection, target);
}

constinit record_type_pair console::type{{.type_name = "console",
                                          .mark_method = mark_console,
                                          .print_method = print_console,
                                          .fixed_size = sizeof(console)}};

// ---- Arguments

bool is_console(Lisp_Object x)
{
    return is<console>(x);
}

static console* console_argument(Lisp_Object x)
{
    if (!is_console(x))
        signal_wrong_type(symbols.consolep, x);
    return as<console>(x);
}

Lisp_Object cdfw_console(Lisp_Object x)
{
    if (is_console(x))
        return x;
    Lisp_Object device = dfw_device(x);
    return device == nil ? nil : as<::device>(device)->console;
}

console* resolve_console_arg(Lisp_Object x)
{
    if (x == nil)
        x = selected_console_value;
    else if (is<device>(x) || is_frame(x))
        x = cdfw_console(x);
    console* c = console_argument(x);
    if (!c->live())
        signal_wrong_type(symbols.console_live_p, x);
    return c;
}

// (consolep OBJECT)
// Return t if OBJECT is a console, deleted or not.
static Lisp_Object consolep(Lisp_Object object)
{
    return box_bool(is_console(object));
}

// (console-live-p OBJECT)
// Return t if OBJECT is a console that has not been deleted.
static Lisp_Object console_live_p(Lisp_Object object)
{
    return box_bool(is_console(object) && as<console>(object)->live());
}

// (cdfw-console OBJECT)
// Return the console of OBJECT, a console, device, frame or window; nil for anything else.
static Lisp_Object cdfw_console_of(Lisp_Object object)
{
    return cdfw_console(object);
}

// (console-type &optional CONSOLE)
// Return the kind of CONSOLE: `stream', `tty' or `x'; `dead' once it is deleted.
static Lisp_Object console_type(Lisp_Object console)
{
    if (is<device>(console) || is_frame(console))
        console = cdfw_console(console);
    return console_argument(console == nil ? selected_console_value : console)
        ->ops->console_type_symbol;
}

// (console-name &optional CONSOLE)
// Return the name of CONSOLE, or nil.
static Lisp_Object console_name(Lisp_Object console)
{
    return resolve_console_arg(console)->name;
}

// (console-connection &optional CONSOLE)
// Return what CONSOLE is connected to.
// That is the file name of a terminal, "stdio", or the name of a display.
static Lisp_Object console_connection(Lisp_Object console)
{
    return resolve_console_arg(console)->connection;
}

// (console-device-list &optional CONSOLE)
// Return a list of the devices of CONSOLE.
static Lisp_Object console_device_list(Lisp_Object console)
{
    return copy_sequence(resolve_console_arg(console)->device_list);
}

// (console-list)
// Return a list of all consoles.
static Lisp_Object console_list()
{
    return copy_sequence(console_list_value);
}

// (console-on-window-system-p &optional CONSOLE)
// Return t if CONSOLE belongs to a window system.
static Lisp_Object console_on_window_system_p(Lisp_Object console)
{
    const console_type_ops* ops = resolve_console_arg(console)->ops;
    return box_bool(ops != &tty_console_type && ops != &stream_console_type);
}

int console_input_descriptor(const console* c)
{
    if (c->ops == &tty_console_type)
        return tty_data(c)->infd;
    return c->ops == &stream_console_type ? fileno(stream_data(c)->input) : -1;
}

// ---- The selected console

void set_selected_console_raw(Lisp_Object console)
{
    selected_console_value = console;
    bool on_display =
        console != nil && as<::console>(console)->ops->console_type_symbol == shared.x;
    window_system = on_display ? shared.x : nil;
}

void set_console_last_nonminibuf_frame(console* c, Lisp_Object frame)
{
    c->last_nonminibuf_frame = frame;
}

// (selected-console)
// Return the console that commands act on at present.
static Lisp_Object selected_console()
{
    return selected_console_value;
}

// (select-console CONSOLE)
// Select the window that was last selected on CONSOLE.
Lisp_Object select_console(Lisp_Object console)
{
    ::console* c = console_argument(console);
    if (!c->live())
        signal_wrong_type(symbols.console_live_p, console);
    if (c->device_list == nil)
        signal_error_formatted("Can't select a console with no devices");
    return select_device(c->selected_device);
}

// ---- Finding and making consoles

static Lisp_Object find_console_of_type(const console_type_ops* type, Lisp_Object connection)
{
    if (type->console_conn_canon_op)
        connection = type->console_conn_canon_op(connection, errb_mode::quiet);
    Lisp_Object found = nil;
    for_each_console([&](console* c) {
        if (found == nil && connection != unbound_marker && c->ops == type &&
            equal(c->canonical_connection, connection) != nil)
            found = to_lisp(c);
    });
    return found;
}

// (find-console CONNECTION &optional TYPE)
// Return the console that is open on CONNECTION, or nil.
// With TYPE, ignore consoles of other kinds.
static Lisp_Object find_console(Lisp_Object connection, Lisp_Object type)
{
    if (type != nil)
        return find_console_of_type(lookup_console_type(type, errb_mode::signal), connection);
    Lisp_Object found = nil;
    for_every_console_type([&](const console_type_ops* ops) {
        if (found == nil)
            found = find_console_of_type(ops, connection);
    });
    return found;
}

// (get-console CONNECTION &optional TYPE)
// Like `find-console', but signal an error if there is none.
static Lisp_Object get_console(Lisp_Object connection, Lisp_Object type)
{
    Lisp_Object found = find_console(connection, type);
    if (found != nil)
        return found;
    if (type == nil)
        signal_error_with_object("No such console", connection);
    signal_error_with_two_objects("No such console", type, connection);
}

Lisp_Object find_or_make_console(Lisp_Object name, Lisp_Object type, Lisp_Object connection,
                                 Lisp_Object props)
{
    Lisp_Object console = find_console(connection, type);
    if (console != nil)
        return console;
    console_type_ops* ops = lookup_console_type(type, errb_mode::signal);
    ::console* c = new_lcrecord_of<::console>();
    static_cast<console_slots&>(*c) = *console_defaults;
    c->ops = ops;
    console = to_lisp(c);
    gc_protect guard(console, name, connection, props);

    c->quit_char = 'G' & 037;
    c->command_builder = new_command_builder(console);
    c->function_key_map = make_sparse_keymap(nil);
    c->name = name;
    c->connection = ops->console_conn_semicanon_op
                        ? ops->console_conn_semicanon_op(connection, errb_mode::signal)
                        : connection;
    c->canonical_connection = ops->console_conn_canon_op
                                  ? ops->console_conn_canon_op(connection, errb_mode::signal)
                                  : connection;
    if (ops->console_open_op)
        ops->console_open_op(c, props);
    console_list_value = nconc_two(console_list_value, list_of_one(console));
    return console;
}

// ---- Deleting consoles

// Whether other consoles than C have frames for editing. Frames of stream consoles cannot be seen: they count only if C
// is a stream console, too.
static bool frames_remain_without(const console* c)
{
    bool found = false;
    for_every_frame([&](frame* f) {
        found |= console_of(f) != c && !f->minibuffer_only() &&
                 (!is_stream_frame(f) || c->ops == &stream_console_type);
    });
    return found;
}

[[noreturn]] static void exit_after_io_error()
{
    print_to_stderr("  Autosaving and exiting...\n");
    window_system = nil;
    preparing_for_armageddon = 1;
    kill_quill(box_int(70));
    __builtin_unreachable();
}

// Returns only if the user refuses to end the editor.
static void end_instead_of_removing_last_frames(bool force, bool from_io_error)
{
    if (from_io_error)
        exit_after_io_error();
    if (!force)
        signal_error_formatted("Attempt to delete the only frame");
    call_lisp_0(symbols.save_buffers_kill_quill);
}

static Lisp_Object console_to_select_after(const console* c)
{
    Lisp_Object stream = nil, better = nil;
    for_each_console([&](const console* other) {
        if (other == c || other->selected_device == nil ||
            as<device>(other->selected_device)->selected_frame == nil)
            return;
        Lisp_Object& place = other->ops == &stream_console_type ? stream : better;
        if (place == nil)
            place = to_lisp(other);
    });
    return better != nil ? better : stream;
}

static void select_another_console(const console* c)
{
    Lisp_Object next = console_to_select_after(c);
    if (next == nil)
        set_selected_console_raw(nil);
    else
        select_console(next);
}

static void remove_console_with_devices(console* c, bool from_io_error)
{
    Lisp_Object console = to_lisp(c);
    Lisp_Object devices = copy_sequence(c->device_list);
    gc_protect devices_guard(devices);
    for (; c->live() && is_cons(devices); devices = cdr_of(devices))
        delete_frames_without_minibuffer(as<device>(car_of(devices)), from_io_error);
    while (c->live() && is_cons(c->device_list))
        remove_device(as<device>(car_of(c->device_list)), true, true, from_io_error);
    if (!c->live())
        return;
    c->selected_device = nil;
    if (selected_console_value == console)
        select_another_console(c);
    if (c->input_watched)
        unwatch_console_input(c);
    if (c->ops->console_close_op)
        c->ops->console_close_op(c);
    console_list_value = delq_unchecked(console, console_list_value);
    clear_marked_everywhere();
    c->ops = &dead_console_type;
}

void remove_console(console* c, bool force, bool skip_only_frame_check, bool from_io_error)
{
    if (!c->live())
        return;
    Lisp_Object console = to_lisp(c);
    gc_protect guard(console);
    if (!skip_only_frame_check && !frames_remain_without(c)) {
        end_instead_of_removing_last_frames(force, from_io_error);
        return;
    }
    int depth = binding_depth();
    begin_no_quit_check(); // a quit would leave a console with half of its devices
    remove_console_with_devices(c, from_io_error);
    unwind_to_depth(depth);
}

Lisp_Object console_io_error_delete(Lisp_Object console)
{
    remove_console(as<::console>(console), true, false, true);
    return nil;
}

// The editor is about to exit, so errors in hooks for deleted frames are only reported.
void remove_every_console()
{
    bool failed;
    Lisp_Object condition = call_with_every_error_caught(
        [] {
            while (is_cons(console_list_value))
                remove_console(as<console>(car_of(console_list_value)), true, true, false);
            return nil;
        },
        &failed);
    if (!failed)
        return;
    all_consoles_restore_modes(); // else the message would vanish with the editor's screen
    print_to_stderr("%s\n", as_string(text_for_report(condition, error_message_string)).data);
}

// (delete-console CONSOLE &optional FORCE)
// Delete CONSOLE with its devices and frames.
// If no other frame is left, signal an error, or with FORCE end the editor.
static Lisp_Object delete_console(Lisp_Object console, Lisp_Object force)
{
    remove_console(console_argument(console), force != nil, false, false);
    return nil;
}

// (console-enable-input CONSOLE)
// Start reading the input of CONSOLE.
static Lisp_Object console_enable_input(Lisp_Object console)
{
    ::console* c = resolve_console_arg(console);
    if (!c->input_watched)
        watch_console_input(c);
    return nil;
}

// (console-disable-input CONSOLE)
// Stop reading the input of CONSOLE.
static Lisp_Object console_disable_input(Lisp_Object console)
{
    ::console* c = resolve_console_arg(console);
    if (c->input_watched)
        unwatch_console_input(c);
    return nil;
}

// ---- Start-up

constinit primitive console_primitives[] = {
    {"consolep", consolep},
    {"console-live-p", console_live_p},
    {"cdfw-console", cdfw_console_of},
    {"console-type", console_type, required(0)},
    {"console-name", console_name, required(0)},
    {"console-connection", console_connection, required(0)},
    {"console-device-list", console_device_list, required(0)},
    {"console-list", console_list},
    {"console-on-window-system-p", console_on_window_system_p, required(0)},
    {"selected-console", selected_console},
    {"select-console", select_console},
    {"find-console", find_console, required(1)},
    {"get-console", get_console, required(1)},
    {"delete-console", delete_console, required(1)},
    {"console-enable-input", console_enable_input},
    {"console-disable-input", console_disable_input},
};

constinit forwarded_variable console_hooks[] = {
    // Functions to call with a new console, once its first frame is there.
    {"create-console-hook", create_console_hook},
    // Functions to call with a console whose last frame is about to be deleted.
    {"delete-console-hook", delete_console_hook},
};

void register_symbols_console()
{
    define_symbol_globals(symbols);
    define_primitives(console_primitives);
    define_console_type_primitives();
    define_console_suspension_primitives();
}

void register_variables_console()
{
    create_console_hook = delete_console_hook = nil;
    define_forwarded_variables(console_hooks);
    console_list_value = selected_console_value = nil;
    register_static_root(&console_list_value);
    register_static_root(&selected_console_value);
}
