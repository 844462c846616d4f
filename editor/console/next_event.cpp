// Reading events. `next-event' also redisplays.

#include "console/command_builder.hpp"
#include "console/command_loop.hpp"
#include "console/device.hpp"
#include "console/event_source.hpp"
#include "console/keymap.hpp"
#include "console/start_up_steps.hpp"
#include "console/tty_console.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "system/process.hpp"

#include <algorithm>

using event_type_code::key_press;
using event_type_code::magic_eval;
using event_type_code::misc_user;
using event_type_code::timeout;

event_queue deferred_event_queue;

Lisp_Object pre_idle_hook, unread_command_events, unread_command_event;
static bool latin_letters_wanted, focus_follows_mouse;
static Lisp_Object keyboard_translate_table;

static constinit struct {
    symbol_global command_event_p{"command-event-p"}, pre_idle_hook{"pre-idle-hook"},
        unread_command_events{"unread-command-events"},
        unread_command_event{"unread-command-event"};
} symbols;

// ---- The queue

static Lisp_Object queue_event(event_type_code type, Lisp_Object channel, Lisp_Object function,
                               Lisp_Object object)
{
    Lisp_Object queued = make_event();
    event* e = as_event(queued);
    e->type_code = type;
    e->channel = channel;
    e->eval.function = function;
    e->eval.object = object;
    deferred_event_queue.append(queued);
    return queued;
}

Lisp_Object queue_magic_eval_event(void (*function)(Lisp_Object), Lisp_Object object)
{
    Lisp_Object queued = queue_event(magic_eval, nil, nil, object);
    as_event(queued)->magic_eval = {uint32_t(reinterpret_cast<uintptr_t>(function)), object};
    return queued;
}

Lisp_Object queue_misc_user_event(Lisp_Object channel, Lisp_Object function, Lisp_Object object)
{
    return queue_event(misc_user, channel, function, object);
}

// (enqueue-eval-event FUNCTION OBJECT)
// Queue an event that, when handled, calls FUNCTION with OBJECT.
// Return a copy of the event.
static Lisp_Object enqueue_eval_event(Lisp_Object function, Lisp_Object object)
{
    // A copy, because Lisp code may reuse the event, and that would damage the queue.
    return copy_event(queue_event(event_type_code::eval, nil, function, object));
}

// ---- Pending input

bool command_event_is_queued()
{
    for (Lisp_Object e = deferred_event_queue.head; e != nil; e = as_event(e)->next)
        if (command_event_type_p(as_event(e)))
            return true;
    return false;
}

bool user_input_pending()
{
    return backend_input_pending(true) || unread_command_events != nil ||
           unread_command_event != nil || command_event_is_queued();
}

// (input-pending-p)
// Return t if the user typed something that was not read yet.
static Lisp_Object input_pending_p()
{
    return box_bool(user_input_pending());
}

void run_pre_idle_hook()
{
    run_hook_disabling_on_error("Error in `pre-idle-hook' (setting hook to nil)",
                                symbols.pre_idle_hook, false);
}

// ---- From the source

// Asks the window system to give the keyboard to the frames that Lisp code selected.
static void request_focus_of_selected_frames()
{
    if (focus_follows_mouse)
        return;
    for_each_device([](device* d) {
        Lisp_Object wanted = d->selected_frame;
        if (wanted == nil || d->focus_given_frame == wanted || d->focus_selected_frame == nil ||
            d->focus_selected_frame == wanted)
            return;
        d->focus_given_frame = wanted;
        if (d->ops->frame_focus_op)
            d->ops->frame_focus_op(as<frame>(wanted));
    });
}

bool is_quit_character(event* e)
{
    Lisp_Object c = e->channel;
    return e->type_code == key_press && is<console>(c) &&
           key_event_char_code(e, false, true, false) == as<console>(c)->quit_char;
}

void next_event_from_source(Lisp_Object target, bool allow_queued)
{
    lisp_assert(as_event(target)->next == nil);
    request_focus_of_selected_frames();
    if (allow_queued && deferred_event_queue.head != nil) {
        Lisp_Object queued = deferred_event_queue.pop();
        copy_event(queued, target);
        deallocate_event(queued);
        return;
    }
    event* e = as_event(target);
    backend_next_event(e);
    if (e->type_code == timeout)
        e->timeout.timeout_id =
            take_due_timeout(e->timeout.timer_id, false, &e->timeout.function, &e->timeout.object);
    else if (is_quit_character(e))
        quit_flag = t;
}

void apply_keyboard_translate_table(event* e)
{
    if (e->type_code != key_press)
        return;
    int code = key_event_char_code(e, false, false, false);
    Lisp_Object other = code < 0 ? nil : gethash(box_int(code), keyboard_translate_table, nil);
    if (is_integer(other)) {
        event key;
        clear_event_record(&key);
        Lisp_Object c = event_console_or_default(to_lisp(e));
        byte_to_key_event(unbox_int(other), &key, as<console>(c), true);
        e->key = key.key;
    } else if (is_symbol(other) && other != nil) {
        e->key = {other, 0, box_int(0)};
    } else if (Lisp_Object keysym = gethash(e->key.keysym, keyboard_translate_table, nil);
               is_symbol(keysym) && keysym != nil) {
        e->key.keysym = keysym;
    }
}

// ---- next-event

static void show_prompt(Lisp_Object prompt)
{
    check_string(prompt);
    console* c = selected_console_or_null();
    auto* builder = as<command_builder>(c->command_builder);
    builder->echo_position = std::min(as_string(prompt).size, builder->echo_buffer_size - 1);
    set_echo_text(builder, 0, {as_string(prompt).data, size_t(builder->echo_position)});
    if (is<device>(c->selected_device))
        echo_area_show(as<device>(c->selected_device)->selected_frame, prompt, shared.command);
}

[[noreturn]] static void refuse_unread_value(Lisp_Object predicate, Lisp_Object value,
                                             Lisp_Object variable)
{
    signal_condition_noreturn(errors.wrong_type_argument,
                              list_of_three(predicate, value, variable));
}

static void take_unread_event(Lisp_Object unread, Lisp_Object event)
{
    gc_protect guard(unread);
    run_redisplay();
    if (unread != event)
        copy_event(unread, event);
}

static void take_from_unread_list(Lisp_Object event)
{
    Lisp_Object list = unread_command_events;
    if (!is_cons(list)) {
        unread_command_events = nil;
        refuse_unread_value(predicates.consp, list, symbols.unread_command_events);
    }
    unread_command_events = cdr_of(list);
    if (!is_live_command_event(car_of(list)))
        refuse_unread_value(symbols.command_event_p, car_of(list), symbols.unread_command_events);
    take_unread_event(car_of(list), event);
}

static void take_single_unread_event(Lisp_Object event)
{
    Lisp_Object unread = unread_command_event;
    unread_command_event = nil;
    if (!is_live_command_event(unread))
        refuse_unread_value(event_symbol.eventp, unread, symbols.unread_command_event);
    take_unread_event(unread, event);
}

// Reads the next event into EVENT. Returns false if Lisp had put this event back to be read again.
static bool read_next_event(Lisp_Object event)
{
    if (unread_command_events != nil) {
        take_from_unread_list(event);
        return false;
    }
    if (unread_command_event != nil) {
        take_single_unread_event(event);
        return false;
    }
    if (executing_kbd_macro != nil) {
        run_redisplay();
        kbd_macro_next_event(event);
        // Changes are only shown when the macro ends, but a click needs the text that it was meant for.
        if (as_event(event)->type_code == event_type_code::button_press)
            redisplay_frame(nil, t);
        return true;
    }
    show_queued_warnings();
    if (pre_idle_hook != nil && !user_input_pending())
        run_pre_idle_hook();
    read_late_quit_as_key();
    run_redisplay();
    next_event_from_source(event, true);
    quit_flag = nil;
    return true;
}

// After a prefix key, or if Latin letters are wanted, changes a letter of another script to the Latin letter on the
// same key, as described at `command_keysym' in event.hpp. Returns false if the caller must drop E.
static bool settle_key(event* e)
{
    if (e->type_code != key_press || e->key.command_keysym == box_int(0))
        return true;
    Lisp_Object c = event_console_or_default(to_lisp(e));
    bool begins = as<command_builder>(as<console>(c)->command_builder)->key_events == nil;
    if (begins && !latin_letters_wanted)
        return true;
    if (e->key.command_keysym == nil)
        return false;
    e->key = {e->key.command_keysym, e->key.modifiers, box_int(0)};
    apply_keyboard_translate_table(e);
    return true;
}

// (next-event &optional EVENT PROMPT)
// Return the next event of any type; wait for it if there is none.
// Show PROMPT meanwhile. If EVENT is non-nil, store the new event in it and
// return it. If the user did not cause the event, the caller should pass it to
// `dispatch-event'.
Lisp_Object next_event(Lisp_Object event, Lisp_Object prompt)
{
    event = event == nil ? make_event() : ensure_live_event(event);
    gc_protect guard(event);
    if (prompt != nil)
        show_prompt(prompt);
    bool is_fresh;
    do {
        is_fresh = read_next_event(event);
        notify_process_status_changes();
    } while (object_is_dead(as_event(event)->channel) || !settle_key(as_event(event)));
    if (command_event_type_p(as_event(event)))
        note_user_event(event, is_fresh);
    return event;
}

// (next-command-event &optional EVENT PROMPT)
// Return the next event that the user caused, such as a key, mouse button or menu choice.
// Mouse motion and other events are handled meanwhile. The arguments are as in `next-event'.
Lisp_Object next_command_event(Lisp_Object event, Lisp_Object prompt)
{
    if (Lisp_Object c = selected_console_value; prompt == nil && is<console>(c))
        echo_keys_after_pause(as<command_builder>(as<console>(c)->command_builder));
    gc_protect guard(event);
    for (;;) {
        event = next_event(event, prompt);
        prompt = nil;
        if (command_event_type_p(as_event(event)))
            return event;
        handle_event_between_keys(event);
    }
}

// (discard-input)
// Discard the user's unread input, and stop defining a keyboard macro.
Lisp_Object discard_input()
{
    int depth = binding_depth();
    bind_dynamically(intern_zstring("inhibit-quit"), t);
    console* c = selected_console_or_null();
    if (c) {
        stop_defining_kbd_macro(c);
        forget_key_sequence(as<command_builder>(c->command_builder));
    }
    Lisp_Object event = make_event();
    event_queue kept{nil, nil};
    gc_protect guard(event, kept.head);
    while (deferred_event_queue.head != nil || backend_input_pending(true)) {
        next_event_from_source(event, true);
        quit_flag = nil;
        if (!command_event_type_p(as_event(event)))
            kept.append(copy_event(event));
    }
    deallocate_event(event);
    // Don't replace the queue: backend_input_pending() may have added an event to it.
    deferred_event_queue.put_back(kept.head);
    return unwind_to_depth(depth);
}

// ---- Start-up

constinit primitive next_event_primitives[] = {
    {"next-event", next_event, required(0)},
    {"next-command-event", next_command_event, required(0)},
    {"enqueue-eval-event", enqueue_eval_event},
    {"input-pending-p", input_pending_p},
    {"discard-input", discard_input},
};

constinit forwarded_variable next_event_variables[] = {
    // Functions to call when the editor is about to wait for input, before it redisplays.
    {"pre-idle-hook", pre_idle_hook},
    // *Non-nil means that the window system's keyboard focus follows the mouse.
    // Then selecting a frame does not move the focus.
    {"focus-follows-mouse", focus_follows_mouse},
    // Non-nil means that a typed letter that is not Latin is read as the Latin letter on the same key.
    // Bind this to t while you ask a question that is answered by one key, such as y or n.
    {"x-latin-letters-wanted", latin_letters_wanted},
    // A list of key, mouse button and misc-user events. They are read before any other events.
    {"unread-command-events", unread_command_events},
    // An event to read before new input of the user, or nil.
    // The events in `unread-command-events' are read first.
    {"unread-command-event", unread_command_event},
    // A hash table that maps typed keys to the keys to read in their place.
    // Each is a character or the symbol of a function key.
    {"keyboard-translate-table", read_only(keyboard_translate_table)},
};

void register_symbols_event_stream()
{
    define_symbol_globals(symbols);
    define_primitives(next_event_primitives);
    define_typed_event_primitives();
    define_timeout_primitives();
    define_key_sequence_primitives();
    define_dispatch_primitives();
    define_focus_symbols();
    define_waiting_primitives();
}

void register_variables_event_stream()
{
    focus_follows_mouse = latin_letters_wanted = false;
    pre_idle_hook = unread_command_events = unread_command_event = keyboard_translate_table = nil;
    define_forwarded_variables(next_event_variables);
    deferred_event_queue = {nil, nil};
    register_static_root(&deferred_event_queue.head);
    define_typed_event_variables();
    async_event_pending = 0;
    create_timeout_lists();
    define_key_sequence_variables();
    define_dispatch_variables();
}

void register_late_variables_event_stream()
{
    keyboard_translate_table = new_hashtable(100, hash_weakness::none, hash_test::eql);
}
