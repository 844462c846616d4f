// Acting on events: the user's events call commands, others are handled at once.

#include "console/command_builder.hpp"
#include "console/command_loop.hpp"
#include "console/console.hpp"
#include "console/event_source.hpp"
#include "console/keymap.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/frame.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"
#include "system/process.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/excursions.hpp"
#include "text/undo.hpp"

#include <cerrno>

using event_type_code::button_press;
using event_type_code::button_release;
using event_type_code::empty;
using event_type_code::key_press;
using event_type_code::magic;
using event_type_code::magic_eval;
using event_type_code::misc_user;
using event_type_code::pointer_motion;
using event_type_code::timeout;

Lisp_Object this_command, last_command;
Lisp_Object command_start_buffer;
int command_start_point;
static Lisp_Object pre_command_hook, post_command_hook;
static Lisp_Object last_command_event, last_command_char, current_mouse_event;

static constinit struct {
    symbol_global pre_command_hook{"pre-command-hook"}, post_command_hook{"post-command-hook"},
        command_execute{"command-execute"}, call_interactively{"call-interactively"},
        current_prefix_arg{"current-prefix-arg"}, mouse_motion_handler{"mouse-motion-handler"},
        make_point_visible{"auto-show-make-point-visible"}, lambda{"lambda"}, exit{"exit"},
        run{"run"}, undefined_keystroke_sequence{"undefined-keystroke-sequence"},
        inhibit_quit{"inhibit-quit"};
} symbols;

// ---- Events that are no commands

static void read_process_output(process* p)
{
    // A process that never stops writing must not keep keys and timeouts waiting.
    constexpr int reads_at_once = 64;
    int count = 1;
    for (int reads = 0; count > 0 && reads < reads_at_once; ++reads)
        count = process_read_output(p);
    if (count > 0) {
        // There may be more output. The event source will report it.
    } else if (count < 0 && (errno == EAGAIN || errno == EWOULDBLOCK)) {
        // Everything was read.
    } else if (count == 0 && (!is_cons(p->pid) || p->from_descriptors)) {
        // The process may still run after its output has ended. Stop watching the output, because its descriptor
        // would be reported as readable again and again.
        unwatch_process_output(p);
        note_process_change();
    } else if (p->status == symbols.run) {
        set_process_status(p, symbols.exit, 256, false);
        close_process_channels(p);
    }
    notify_process_status_changes();
}

void handle_internal_event(Lisp_Object event)
{
    struct event* e = as_event(event);
    if (object_is_dead(e->channel))
        return;
    switch (e->type_code) {
    case empty:
        break;
    case pointer_motion:
        if (Lisp_Object f = symbol_value_or_nil(symbols.mouse_motion_handler); f != nil)
            call_lisp_1(f, event);
        break;
    case event_type_code::process:
        read_process_output(as<process>(e->process.process));
        break;
    case timeout:
        if (e->timeout.function != nil)
            run_timeout(e->timeout.timeout_id, e->timeout.function, e->timeout.object, false);
        break;
    case magic:
        backend_magic_event(e);
        break;
    case magic_eval: {
        auto address = uintptr_t(e->magic_eval.function);
        reinterpret_cast<void (*)(Lisp_Object)>(address)(e->magic_eval.object);
        break;
    }
    case event_type_code::eval:
        call_lisp_1(e->eval.function, e->eval.object);
        break;
    default:
        lisp_assert(!"not for command events");
    }
}

void read_late_quit_as_key()
{
    if (quit_flag != t)
        return;
    quit_flag = nil;
    bool is_key = fake_quit_char_pending; // if set, backend_next_event() will return C-g
    for (Lisp_Object e = deferred_event_queue.head; e != nil; e = as_event(e)->next)
        is_key |= is_quit_character(as_event(e));
    if (is_key)
        return;
    Lisp_Object key = make_event();
    auto* c = as<console>(selected_console_value);
    byte_to_key_event(c->quit_char, as_event(key), c, true);
    deferred_event_queue.append(key);
}

void handle_event_between_keys(Lisp_Object event)
{
    handle_internal_event(event);
    read_late_quit_as_key();
}

// ---- Running a command

static void call_if_defined(Lisp_Object function)
{
    if (follow_function_indirection(function, false) != unbound_marker)
        call_lisp_0(function);
}

static void before_command()
{
    command_start_point = current_buffer_record->point_char;
    command_start_buffer = current_buffer();
    run_hook_disabling_on_error("Error in `pre-command-hook' (setting hook to nil)",
                                symbols.pre_command_hook, true);
    // The command must act on the selected window's buffer, even if the hook made another one current.
    if (current_buffer() != command_start_buffer)
        make_selected_buffer_current();
}

// While the minibuffer is selected, an active region in another buffer stays as it is.
static void update_region()
{
    Lisp_Object w = selected_window_or_nil();
    if (is_window(w) && as<window>(w)->is_minibuffer() &&
        region_buffer_if_active() != as<window>(w)->shown_buffer)
        return;
    if (zquill_region_stays)
        region_update_if_active();
    else
        region_deactivate_if_active();
}

static void after_command()
{
    update_region();
    run_hook_disabling_on_error("Error in `post-command-hook' (setting hook to nil)",
                                symbols.post_command_hook, true);
    call_if_defined(symbols.make_point_visible);
}

static void forget_forced_window_start()
{
    Lisp_Object object = selected_window_or_nil();
    if (is_window(object))
        as<window>(object)->flags.force_start = false;
}

static Lisp_Object forget_command_start(Lisp_Object is_typed)
{
    command_start_buffer = nil;
    if (is_typed != nil)
        current_buffer_record->point_before_scroll = nil;
    return nil;
}

static void call_command(console* c, const event* e)
{
    int depth = binding_depth();
    push_unwind_handler(forget_command_start, e->type_code == key_press ? t : nil);
    // An error in a before-change hook ends the command, but one in an after-change hook does not. Otherwise a command
    // that moves text could end after deleting the text and before inserting it again.
    bind_hook_veto(hook_veto::before_changes);
    if (e->type_code == misc_user) {
        set(symbols.current_prefix_arg, c->prefix_arg); // `command-execute' does this for keys
        c->prefix_arg = nil;
        call_lisp_1(e->misc_user.function, e->misc_user.object);
    } else {
        call_lisp_1(symbols.command_execute, this_command);
    }
    unwind_to_depth(depth);
}

static void run_command_for_event(command_builder* builder, Lisp_Object event)
{
    const struct event* e = as_event(event);
    Lisp_Object console_object = builder->console;
    gc_protect guard(event, console_object);
    console* c = as<console>(console_object);
    forget_key_sequence(builder);
    current_mouse_event = e->type_code == key_press ? nil : copy_event(event);
    keep_event(&last_command_event, event, "Someone deallocated the last-command-event!");
    last_command_char = event_to_character(last_command_event, nil, nil, nil);
    int committed = c->kbd_macro_committed;
    zquill_region_stays = false;
    forget_forced_window_start();
    before_command();
    call_command(c, e);
    after_command();
    if (!c->live())
        return;
    if (c->prefix_arg == nil) {
        last_command = this_command;
        reset_command_builder(c, false);
    } else {
        // The keys of the next command will be echoed after those of the prefix argument.
        echo_keys_after_pause(builder);
        if (c->defining_kbd_macro != nil)
            c->kbd_macro_committed = committed;
    }
}

// ---- Keys

// Ignores the press of a mouse button whose release is bound.
static bool drop_press_of_bound_release(command_builder* builder)
{
    Lisp_Object last = builder->last_event;
    if (as_event(last)->type_code != button_press)
        return false;
    as_event(last)->type_code = button_release;
    bool is_bound = lookup_builder_sequence(builder, false) != nil;
    as_event(last)->type_code = button_press;
    if (!is_bound)
        return false;
    Lisp_Object before = event_chain_previous(builder->key_events, last);
    if (before == nil) {
        forget_key_sequence(builder);
    } else {
        as_event(before)->next = nil;
        builder->last_event = before;
        for (Lisp_Object* start : {&builder->function_key_start, &builder->key_translation_start,
                                   &builder->translation_restart_event})
            if (*start == last)
                *start = nil;
        deallocate_event(last);
    }
    if (keys_may_be_echoed())
        show_echo_text(builder);
    return true;
}

static void reject_key_sequence(command_builder* builder)
{
    console* c = as<console>(builder->console);
    if (builder->last_event == nil) { // the keys were translated to nothing
        reset_command_builder(c, true);
        return;
    }
    if (drop_press_of_bound_release(builder))
        return;
    c->prefix_arg = nil;
    if (as_event(builder->last_event)->type_code == button_release) {
        reset_command_builder(c, true);
        return;
    }
    stop_defining_kbd_macro(c);
    bool quits = is_quit_character(as_event(builder->last_event));
    Lisp_Object keys = take_key_sequence(builder);
    gc_protect guard(keys);
    if (quits)
        signal_condition_noreturn(errors.quit, nil);
    this_command = nil;
    before_command();
    signal_condition_noreturn(symbols.undefined_keystroke_sequence, list_of_one(keys));
}

static void dispatch_key(command_builder* builder, Lisp_Object event)
{
    int depth = binding_depth();
    bind_dynamically(symbols.inhibit_quit, t); // a quit would leave the sequence unfinished
    Lisp_Object found = unwind_to_depth(depth, command_builder_add_event(builder, event, true));
    if (is<keymap>(found))
        return;
    if (found == nil) {
        reject_key_sequence(builder);
        return;
    }
    this_command = found;
    undo_boundary_before_command(builder, found);
    if (builder->last_event != nil && equal(event, builder->last_event) == nil)
        event = copy_event(builder->last_event);
    run_command_for_event(builder, event);
}

// ---- Menus

static Lisp_Object command_of_choice(const event* e)
{
    Lisp_Object function = e->misc_user.function, object = e->misc_user.object;
    if (function == symbols.call_interactively && is_symbol(object))
        return object;
    if (function == shared.eval)
        return prepend_two(symbols.lambda, nil, object);
    return is_symbol(function) ? function : nil;
}

static void dispatch_choice(command_builder* builder, Lisp_Object event)
{
    this_command = command_of_choice(as_event(event));
    builder->undo_countdown = 0;
    if (as<console>(builder->console)->prefix_arg == nil && executing_kbd_macro == nil &&
        !minibuffer_is_selected())
        undo_boundary();
    run_command_for_event(builder, event);
}

// (dispatch-event EVENT)
// Act on EVENT as the command loop does.
// A key that completes a sequence runs the command of that sequence.
Lisp_Object dispatch_event(Lisp_Object event)
{
    ensure_live_event(event);
    if (object_is_dead(as_event(event)->channel))
        return nil;
    Lisp_Object c = event_console_or_default(event);
    Lisp_Object builder_object = as<console>(c)->command_builder;
    gc_protect guard(builder_object); // the command may delete the console
    auto* builder = as<command_builder>(builder_object);
    if (c != selected_console_value)
        select_console(c);
    switch (as_event(event)->type_code) {
    case key_press:
    case button_press:
    case button_release:
        dispatch_key(builder, event);
        break;
    case misc_user:
        dispatch_choice(builder, event);
        break;
    default:
        handle_event_between_keys(event);
    }
    return nil;
}

// ---- Start-up

constinit primitive dispatch_primitives[] = {
    {"dispatch-event", dispatch_event},
};

constinit forwarded_variable dispatch_variables[] = {
    // Functions to call before every command.
    {"pre-command-hook", pre_command_hook},
    // Functions to call after every command.
    {"post-command-hook", post_command_hook},
    // The last event that called a command.
    // The next such event overwrites this event object.
    {"last-command-event", last_command_event},
    // The character of `last-command-event', or nil.
    {"last-command-char", last_command_char},
    // The event of the mouse or of a menu that called the running command, or nil.
    {"current-mouse-event", current_mouse_event},
    // The previous command.
    // A command can test this to continue what the previous one did.
    {"last-command", last_command},
    // The running command.
    // A command can set this to what `last-command' should be for the next command.
    {"this-command", this_command},
};

void define_dispatch_primitives()
{
    define_symbol_globals(symbols);
    define_error_symbol(symbols.undefined_keystroke_sequence, "Undefined keystroke sequence",
                        errors.error);
    define_primitives(dispatch_primitives);
}

void define_dispatch_variables()
{
    pre_command_hook = post_command_hook = last_command_event = last_command_char =
        current_mouse_event = last_command = this_command = command_start_buffer = nil;
    register_static_root(&command_start_buffer);
    define_forwarded_variables(dispatch_variables);
}
