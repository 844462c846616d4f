// Key sequences: typed events are collected, looked up in the keymaps, perhaps translated, and echoed after a pause.

#include "console/command_builder.hpp"

#include "console/command_loop.hpp"
#include "console/console.hpp"
#include "console/event_source.hpp"
#include "console/keymap.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/letters.hpp"
#include "text/undo.hpp"

#include <algorithm>
#include <string>

using event_type_code::button_press;
using event_type_code::button_release;
using event_type_code::key_press;
using event_type_code::misc_user;

int echo_keystrokes;
Lisp_Object prefix_help_command, retry_undefined_key_binding_unshifted;

static constinit struct {
    symbol_global self_insert_command{"self-insert-command"}, inhibit_quit{"inhibit-quit"},
        retry_unshifted{"retry-undefined-key-binding-unshifted"};
} symbols;

// ---- The record

static Lisp_Object command_builder_mark(Lisp_Object object, mark_function mark)
{
    const auto* builder = as<command_builder>(object);
    for (Lisp_Object slot : {builder->reserved, builder->key_events, builder->last_event,
                             builder->translation_restart_event, builder->function_key_start,
                             builder->key_translation_start})
        mark(slot);
    return builder->console;
}

static void command_builder_finalize(void* record, bool for_disksave)
{
    if (!for_disksave)
        checked_free(static_cast<command_builder*>(record)->echo_buffer);
}

void print_internal_object(Lisp_Object record, Lisp_Object target, bool escape);

constinit record_type_pair command_builder::type{{.type_name = "command-builder",
                                                  .mark_method = command_builder_mark,
                                                  .print_method = print_internal_object,
                                                  .finalize_method = command_builder_finalize,
                                                  .fixed_size = sizeof(command_builder)}};

static void clear_event_slots(command_builder* builder)
{
    builder->reserved = builder->key_events = builder->last_event =
        builder->translation_restart_event = builder->function_key_start =
            builder->key_translation_start = nil;
}

Lisp_Object new_command_builder(Lisp_Object console)
{
    auto* builder = new_lcrecord_of<command_builder>();
    builder->console = console;
    clear_event_slots(builder);
    builder->echo_buffer_size = 300;
    builder->echo_buffer =
        static_cast<char*>(checked_malloc_zeroed(size_t(builder->echo_buffer_size)));
    builder->echo_position = -1;
    return to_lisp(builder);
}

void forget_key_sequence(command_builder* builder)
{
    Lisp_Object chain = builder->key_events;
    clear_event_slots(builder);
    free_event_chain(chain);
}

void reset_command_builder(console* c, bool clear_echo_area)
{
    auto* builder = as<command_builder>(c->command_builder);
    builder->echo_position = -1;
    if (clear_echo_area)
        echo_area_clear(selected_frame(), shared.command, false);
    current_command_keys.clear();
    forget_key_sequence(builder);
}

// ---- Echoing

bool keys_may_be_echoed()
{
    if (echo_keystrokes <= 0 || selected_frame_asks())
        return false;
    Lisp_Object label = echo_area_current_label(selected_frame());
    return label == nil || label == shared.command;
}

bool set_echo_text(command_builder* builder, int position, std::string_view text)
{
    if (position + int(text.size()) >= builder->echo_buffer_size)
        return false;
    *std::copy(text.begin(), text.end(), builder->echo_buffer + position) = '\0';
    return true;
}

void show_echo_text(command_builder* builder)
{
    echo_area_show(selected_frame(), string_from_zstring(builder->echo_buffer), shared.command);
}

void echo_keys_after_pause(command_builder* builder)
{
    Lisp_Object object = to_lisp(builder);
    gc_protect guard(object);                // the console may be deleted during the pause
    constexpr int longest_pause = 1'000'000; // in seconds; timeouts have a limit
    if (keys_may_be_echoed() &&
        sit_for(box_int(std::min(echo_keystrokes, longest_pause)), nil) != nil &&
        builder->echo_position >= 0) // the keys were not dropped meanwhile
        show_echo_text(builder);
}

// Adds the key and a hyphen to the echoed text. The next key overwrites the hyphen.
void echo_key(command_builder* builder, event* e)
{
    if (builder->echo_position < 0) {
        if (!cursor_in_echo_area) // else the echo area shows a question
            echo_area_clear(selected_frame(), nil, false);
        builder->echo_position = 0;
    }
    char text[256];
    format_event_description(text, e, true);
    std::string shown = std::string(text) + " - ";
    if (set_echo_text(builder, builder->echo_position, shown))
        builder->echo_position += int(shown.size()) - 2;
}

static void echo_current_keys_again(command_builder* builder)
{
    builder->echo_position = 0;
    for (Lisp_Object e = current_command_keys.head; e != nil; e = as_event(e)->next)
        echo_key(builder, as_event(e));
}

// ---- Looking up

// Replaces the last COUNT keys of `this-command-keys' by copies of CHAIN.
static void replace_last_command_keys(int count, Lisp_Object chain)
{
    int first = event_chain_length(current_command_keys.head) - count;
    if (first < 0)
        return;
    Lisp_Object old = event_chain_at(current_command_keys.head, first);
    if (first == 0) {
        current_command_keys = {nil, nil};
    } else {
        current_command_keys.tail = event_chain_at(current_command_keys.head, first - 1);
        as_event(current_command_keys.tail)->next = nil;
    }
    free_event_chain(old);
    current_command_keys.append_chain(duplicate_event_chain(chain));
}

// Replaces the events from SUFFIX on by those of KEYS, a string or a vector. Returns the first new event.
// If OTHER_START was one of the replaced events, it becomes the first new event, too.
static Lisp_Object replace_suffix(command_builder* builder, Lisp_Object suffix, Lisp_Object keys,
                                  Lisp_Object* other_start)
{
    Lisp_Object chain = events_from_key_sequence(keys);
    int count = event_chain_length(suffix);
    for (Lisp_Object e = suffix; e != nil; e = as_event(e)->next)
        if (e == *other_start)
            *other_start = chain;
    Lisp_Object before = event_chain_previous(builder->key_events, suffix);
    if (before == nil)
        builder->key_events = chain;
    else
        as_event(before)->next = chain;
    builder->last_event = chain == nil ? before : event_chain_last(chain);
    free_event_chain(suffix);
    replace_last_command_keys(count, chain);
    return chain;
}

static bool is_key_sequence(Lisp_Object x)
{
    return is_string(x) || is_vector(x);
}

enum class translation { function_key_map, key_translation_map };

static Lisp_Object translate_key_suffix(command_builder* builder, translation which,
                                        bool is_bound_already)
{
    Lisp_Object* start = &builder->function_key_start;
    Lisp_Object* other_start = &builder->key_translation_start;
    const char* complaint = "Invalid binding in function-key-map";
    if (which == translation::key_translation_map) {
        std::swap(start, other_start);
        complaint = "Invalid binding in key-translation-map";
    }
    for (Lisp_Object suffix = *start; suffix != nil; suffix = as_event(suffix)->next) {
        Lisp_Object found =
            lookup_in_translation_map(suffix, which == translation::key_translation_map);
        if (found == nil)
            continue;
        if (is<keymap>(found)) {
            if (builder->translation_restart_event == nil && !is_bound_already)
                builder->translation_restart_event = builder->last_event;
            return found;
        }
        builder->translation_restart_event = nil;
        if (!is_key_sequence(found)) {
            found = call_lisp_1(found, nil);
            if (is<keymap>(found))
                return found;
            if (!is_key_sequence(found))
                signal_error_with_object(complaint, found);
        }
        gc_protect guard(found);
        Lisp_Object replaced = replace_suffix(builder, suffix, found, other_start);
        *start = nil;
        if (builder->key_events == nil)
            return nil;
        found = lookup_key_events(builder->key_events, true);
        // If the new keys are unbound, let the next call translate them again. For example, a terminal's characters
        // become a keypad key first, and then a digit.
        if (found == nil && which == translation::function_key_map)
            *start = replaced;
        return found;
    }
    return nil;
}

// Removes shift from the key LAST, or changes its capital letter to a small one. Returns false if it has neither.
static bool take_shift_off(event* last)
{
    if (last->type_code != key_press)
        return false;
    if (last->key.modifiers & modifier_shift) {
        last->key.modifiers &= uint8_t(~modifier_shift);
        return true;
    }
    if (!is_integer(last->key.keysym))
        return false;
    int code = unbox_int(last->key.keysym);
    if (code < 'A' || code > 'Z')
        return false;
    last->key.keysym = box_int(code + 'a' - 'A');
    return true;
}

static Lisp_Object lookup_unshifted(command_builder* builder, bool allow_misc_user)
{
    Lisp_Object last = builder->last_event;
    if (retry_undefined_key_binding_unshifted == nil || last == nil)
        return nil;
    auto typed = as_event(last)->key;
    if (!take_shift_off(as_event(last)))
        return nil;
    gc_protect guard(typed.keysym);
    Lisp_Object found = lookup_builder_sequence(builder, allow_misc_user);
    if (found == nil && builder->last_event == last)
        as_event(last)->key = typed;
    return found;
}

// If the typed characters began like a function key but are not one, all but the first are read again.
static void read_rest_again(command_builder* builder)
{
    Lisp_Object last = builder->translation_restart_event;
    if (last == nil)
        return;
    deferred_event_queue.put_back(as_event(last)->next);
    as_event(last)->next = nil;
    builder->last_event = last;
    builder->translation_restart_event = nil;
}

Lisp_Object lookup_builder_sequence(command_builder* builder, bool allow_misc_user)
{
    const event* first = as_event(builder->key_events);
    if (first->type_code == misc_user)
        return allow_misc_user && first->next == nil
                   ? cons(first->misc_user.function, first->misc_user.object)
                   : nil;
    Lisp_Object found = lookup_key_events(builder->key_events, true);
    gc_protect guard(found);
    if (found == nil) {
        // The first step turns the characters of a terminal into a function key, which the second may translate.
        for (int step = 0; found == nil && step < 2; ++step)
            found = translate_key_suffix(builder, translation::function_key_map, false);
        echo_current_keys_again(builder);
    }
    Lisp_Object translated =
        translate_key_suffix(builder, translation::key_translation_map, found != nil);
    if (translated != nil) {
        found = translated;
        echo_current_keys_again(builder);
    }
    if (found == nil)
        found = lookup_unshifted(builder, allow_misc_user);
    if (found == nil && prefix_help_command != nil && builder->last_event != nil &&
        event_matches_key(as_event(builder->last_event), help_char))
        found = prefix_help_command;
    if (found == nil)
        read_rest_again(builder);
    return found;
}

// ---- Adding an event

// The meta prefix and the key after it become one key.
static void merge_with_meta_prefix(command_builder* builder, Lisp_Object event)
{
    struct event* last = as_event(builder->last_event);
    copy_event(event, builder->last_event);
    if (last->type_code == key_press)
        last->key.modifiers |= modifier_meta;
    else if (last->type_code == button_press || last->type_code == button_release)
        last->button.modifiers |= modifier_meta;
    else
        lisp_assert(!"this event cannot follow the meta prefix");
    if (event_chain_length(current_command_keys.head) >= 2) {
        Lisp_Object merged = copy_event(builder->last_event);
        replace_last_command_keys(2, merged);
        deallocate_event(merged);
    }
    echo_current_keys_again(builder);
}

static void append_to_sequence(command_builder* builder, Lisp_Object event)
{
    Lisp_Object copy = copy_event(event);
    event_chain_append(copy, &builder->key_events, &builder->last_event);
    if (builder->function_key_start == nil)
        builder->function_key_start = copy;
    if (builder->key_translation_start == nil)
        builder->key_translation_start = copy;
}

static void show_prefix(command_builder* builder, Lisp_Object map)
{
    Lisp_Object prompt = keymap_prompt(map, t);
    if (!is_string(prompt)) {
        echo_keys_after_pause(builder);
        return;
    }
    const lisp_string& text = as_string(prompt);
    set_echo_text(builder, std::max(builder->echo_position, 0), {text.data, size_t(text.size)});
    if (keys_may_be_echoed())
        show_echo_text(builder);
}

static void show_complete_sequence(command_builder* builder)
{
    if (builder->echo_position < 1 || echo_area_current_label(selected_frame()) != shared.command)
        return;
    set_echo_text(builder, builder->echo_position, {});
    if (keys_may_be_echoed())
        show_echo_text(builder);
    sit_for(box_int(0), t);
}

Lisp_Object command_builder_add_event(command_builder* builder, Lisp_Object event,
                                      bool allow_misc_user)
{
    if (as_event(event)->type_code != button_release &&
        echo_area_current_label(selected_frame()) != shared.command)
        echo_area_clear(selected_frame(), nil, false);
    if (builder->last_event != nil &&
        event_matches_key(as_event(builder->last_event), meta_prefix_char))
        merge_with_meta_prefix(builder, event);
    else
        append_to_sequence(builder, event);
    Lisp_Object found = lookup_builder_sequence(builder, allow_misc_user);
    gc_protect guard(found);
    if (is<keymap>(found))
        show_prefix(builder, found);
    else if (found != nil)
        show_complete_sequence(builder);
    return found;
}

// ---- Undo

bool key_continues_letter(Lisp_Object event)
{
    if (event == nil || as_event(event)->type_code != key_press)
        return false;
    Lisp_Object key = as_event(event)->key.keysym;
    return is_integer(key) && continues_letter(unbox_int(key));
}

void undo_boundary_before_command(command_builder* builder, Lisp_Object command)
{
    constexpr int characters_undone_together = 20;
    if (command == symbols.self_insert_command && key_continues_letter(builder->last_event))
        return;
    if (command != symbols.self_insert_command)
        builder->undo_countdown = 0;
    if (as<console>(builder->console)->prefix_arg == nil && executing_kbd_macro == nil &&
        builder->undo_countdown == 0)
        undo_boundary();
    if (command == symbols.self_insert_command && --builder->undo_countdown < 0)
        builder->undo_countdown = characters_undone_together;
}

// ---- Reading a sequence

Lisp_Object take_key_sequence(command_builder* builder)
{
    Lisp_Object e = builder->key_events;
    Lisp_Object result = new_vector_filled(event_chain_length(e), nil);
    clear_event_slots(builder);
    for (int i = 0; e != nil; ++i) {
        Lisp_Object next = as_event(e)->next;
        as_event(e)->next = nil;
        as_vector(result).contents[i] = e;
        e = next;
    }
    return result;
}

// (read-key-sequence PROMPT &optional CONTINUE-ECHO DONT-DOWNCASE-LAST)
// Read a complete key sequence, and return a vector of its events.
// PROMPT, a string or nil, is shown first. With CONTINUE-ECHO, the keys are
// echoed after the text in the echo area. With DONT-DOWNCASE-LAST, an unbound
// capital letter is not looked up as a small letter.
static Lisp_Object read_key_sequence(Lisp_Object prompt, Lisp_Object continue_echo,
                                     Lisp_Object dont_downcase_last)
{
    if (prompt != nil)
        check_string(prompt);
    Lisp_Object event = make_event();
    gc_protect guard(event, prompt);
    quit_check();
    command_builder* builder = as<command_builder>(selected_console_or_null()->command_builder);
    if (continue_echo == nil) {
        reset_command_builder(selected_console_or_null(), true);
    } else if (prompt == nil && current_command_keys.head != nil) {
        echo_current_keys_again(builder);
        echo_keys_after_pause(builder);
    }
    int depth = binding_depth();
    bind_dynamically(symbols.inhibit_quit, t);
    if (dont_downcase_last != nil)
        bind_dynamically(symbols.retry_unshifted, nil);
    for (;;) {
        next_event(event, prompt);
        prompt = nil;
        Lisp_Object c = event_console_or_default(event);
        builder = as<command_builder>(as<console>(c)->command_builder);
        if (!command_event_type_p(as_event(event))) {
            handle_event_between_keys(event);
            continue;
        }
        if (as_event(event)->type_code == misc_user)
            forget_key_sequence(builder);
        if (!is<keymap>(command_builder_add_event(builder, event, true)))
            break;
    }
    Lisp_Object keys = take_key_sequence(builder);
    builder->echo_position = -1;
    deallocate_event(event);
    return unwind_to_depth(depth, keys);
}

constinit primitive key_sequence_primitives[] = {
    {"read-key-sequence", read_key_sequence, required(1)},
};

constinit forwarded_variable key_sequence_variables[] = {
    // *Seconds before an unfinished key sequence is echoed; 0 or less: never.
    {"echo-keystrokes", echo_keystrokes},
    // The command to run when `help-char' follows a prefix.
    {"prefix-help-command", prefix_help_command},
    // *Non-nil means that an undefined key with shift, or a capital letter, is also looked up without shift.
    {"retry-undefined-key-binding-unshifted", retry_undefined_key_binding_unshifted},
};

void define_key_sequence_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(key_sequence_primitives);
}

void define_key_sequence_variables()
{
    echo_keystrokes = 1;
    prefix_help_command = nil;
    retry_undefined_key_binding_unshifted = t;
    define_forwarded_variables(key_sequence_variables);
}
