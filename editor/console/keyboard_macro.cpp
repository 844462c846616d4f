// Keyboard macros: events are recorded while the user types, and replayed in place of input.

#include "console/command_builder.hpp"
#include "console/command_loop.hpp"
#include "console/console.hpp"
#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "text/excursions.hpp"
#include "text/letters.hpp"

#include <algorithm>

Lisp_Object executing_kbd_macro;
static int kbd_macro_index; // of the next element

static constinit struct {
    symbol_global execute_kbd_macro{"execute-kbd-macro"};
} symbols;

// ---- Recording

static void make_room_for_events(console* c)
{
    if (c->kbd_macro_events == nil)
        c->kbd_macro_events = new_vector_filled(30, nil);
}

void kbd_macro_record_event(Lisp_Object event, console* c)
{
    if (c->defining_kbd_macro == nil || executing_kbd_macro != nil)
        return;
    if (as<command_builder>(c->command_builder)->key_events == nil) // a new command begins
        c->kbd_macro_committed = c->kbd_macro_fill;
    make_room_for_events(c); // Lisp code may have set `defining-kbd-macro'
    if (c->kbd_macro_fill == as_vector(c->kbd_macro_events).size)
        c->kbd_macro_events =
            vconcat_two(c->kbd_macro_events, new_vector_filled(c->kbd_macro_fill, nil));
    as_vector(c->kbd_macro_events).contents[c->kbd_macro_fill++] = copy_event(event);
}

void stop_defining_kbd_macro(console* c)
{
    if (c->defining_kbd_macro == nil)
        return;
    c->defining_kbd_macro = nil;
    mark_changed_everywhere(change_kind::modeline);
}

// (start-kbd-macro APPEND)
// Record what the user types from now on as a keyboard macro; `end-kbd-macro' ends that.
// With APPEND, execute the last macro first and add to it.
static Lisp_Object start_kbd_macro(Lisp_Object append)
{
    console* c = selected_console_or_null();
    if (c->defining_kbd_macro != nil)
        signal_error_formatted("Already defining kbd macro");
    if (append != nil && c->last_kbd_macro == nil)
        signal_error_formatted("No kbd macro has been defined");
    make_room_for_events(c);
    zquill_region_stays = true;
    mark_changed_everywhere(change_kind::modeline);
    if (append == nil) {
        c->kbd_macro_fill = c->kbd_macro_committed = 0;
        echo_message("Defining kbd macro...");
    } else {
        echo_message("Appending to kbd macro...");
        c->kbd_macro_fill = c->kbd_macro_committed;
        execute_kbd_macro(c->last_kbd_macro, box_int(1));
    }
    c->defining_kbd_macro = t;
    return nil;
}

// (end-kbd-macro &optional ARG)
// Stop recording a keyboard macro; `call-last-kbd-macro' executes it.
// With ARG, execute it ARG - 1 times: typing it was the first time.
// With an ARG of 0, execute it until an error.
static Lisp_Object end_kbd_macro(Lisp_Object argument)
{
    console* c = selected_console_or_null();
    if (c->defining_kbd_macro == nil)
        signal_error_formatted("Not defining kbd macro.");
    int count = argument == nil ? -1 : unbox_int(prefix_numeric_value(argument));
    Lisp_Object macro = new_vector_filled(c->kbd_macro_committed, nil);
    std::copy_n(as_vector(c->kbd_macro_events).contents, c->kbd_macro_committed,
                as_vector(macro).contents);
    c->last_kbd_macro = macro;
    stop_defining_kbd_macro(c);
    echo_message("Keyboard macro defined");
    zquill_region_stays = true;
    if (count < 0 || count == 1)
        return nil;
    return execute_kbd_macro(macro, box_int(count == 0 ? 0 : count - 1));
}

// (cancel-kbd-macro-events)
// Leave the events of the running command out of the keyboard macro that is being recorded.
static Lisp_Object cancel_kbd_macro_events()
{
    console* c = selected_console_or_null();
    c->kbd_macro_fill = c->kbd_macro_committed;
    return nil;
}

// ---- Executing

// Whether the byte at INDEX belongs to a letter outside of ASCII. Other bytes with the eighth bit are keys with Meta.
static bool is_in_letter(const lisp_string& macro, int index)
{
    auto byte_at = [&macro](int place) { return macro.data[place]; };
    int first = beginning_of_character(index, macro.size, byte_at);
    return has_letters() && character_at(first, macro.size, byte_at).bytes > 1;
}

void kbd_macro_next_event(Lisp_Object event)
{
    lisp_assert(executing_kbd_macro != nil);
    bool is_text = is_string(executing_kbd_macro);
    if ((is_text || is_vector(executing_kbd_macro)) &&
        kbd_macro_index < unbox_int(length(executing_kbd_macro))) {
        int index = kbd_macro_index++;
        event_from_sequence_element(executing_kbd_macro, index, event);
        if (is_text && is_in_letter(as_string(executing_kbd_macro), index))
            as_event(event)->key = {
                box_int((unsigned char)as_string(executing_kbd_macro).data[index]), 0, box_int(0)};
        return;
    }
    if (!is_text && !is_vector(executing_kbd_macro) && executing_kbd_macro != t)
        signal_error_formatted("junk in executing-macro");
    throw_to(symbols.execute_kbd_macro, t);
}

static Lisp_Object kbd_macro_restore(Lisp_Object saved) // (MACRO . INDEX)
{
    executing_kbd_macro = car_of(saved);
    kbd_macro_index = unbox_int(cdr_of(saved));
    release_cons(saved);
    return nil;
}

static bool is_macro(Lisp_Object x)
{
    return is_string(x) || is_vector(x);
}

// (execute-kbd-macro MACRO &optional COUNT)
// Execute MACRO as if it were typed.
// It is a string of characters or a vector of events, or a symbol whose
// function is one. Do it COUNT times, or, when COUNT is 0, until an error
// ends it.
Lisp_Object execute_kbd_macro(Lisp_Object macro, Lisp_Object count_argument)
{
    int count = count_argument == nil ? 1 : unbox_int(prefix_numeric_value(count_argument));
    macro = follow_function_indirection(macro, true);
    if (!is_macro(macro))
        signal_error_formatted("Keyboard macros must be strings or vectors.");
    if (length(macro) == box_int(0))
        return nil; // otherwise a COUNT of 0 would repeat it for ever
    gc_protect guard(macro);
    int depth = binding_depth();
    push_unwind_handler(kbd_macro_restore,
                        transient_cons(executing_kbd_macro, box_int(kbd_macro_index)));
    do {
        executing_kbd_macro = macro;
        kbd_macro_index = 0;
        selected_console_or_null()->prefix_arg = nil;
        call_under_catch(symbols.execute_kbd_macro, [] { return run_command_loop(false); });
    } while ((count <= 0 || --count > 0) && is_macro(executing_kbd_macro));
    // The macro may end within a key sequence, which the user's next key must not continue.
    forget_key_sequence(as<command_builder>(selected_console_or_null()->command_builder));
    return unwind_to_depth(depth);
}

// (call-last-kbd-macro &optional PREFIX)
// Execute the keyboard macro that was recorded last, PREFIX times.
static Lisp_Object call_last_kbd_macro(Lisp_Object prefix)
{
    console* c = selected_console_or_null();
    if (c->defining_kbd_macro != nil)
        signal_error_formatted("Can't execute anonymous macro while defining one");
    if (c->last_kbd_macro == nil)
        signal_error_formatted("No kbd macro has been defined");
    return execute_kbd_macro(c->last_kbd_macro, prefix);
}

// ---- Start-up

constinit primitive kbd_macro_primitives[] = {
    {"start-kbd-macro", start_kbd_macro, interactive("P")},
    {"end-kbd-macro", end_kbd_macro, required(0), interactive("P")},
    {"cancel-kbd-macro-events", cancel_kbd_macro_events},
    {"call-last-kbd-macro", call_last_kbd_macro, required(0), interactive("p")},
    {"execute-kbd-macro", execute_kbd_macro, required(1)},
};

constinit forwarded_variable kbd_macro_variables[] = {
    // The keyboard macro that is being executed, or nil.
    {"executing-macro", executing_kbd_macro},
    // The keyboard macro that is being executed, or nil.
    {"executing-kbd-macro", executing_kbd_macro},
};

void register_symbols_kbd_macro()
{
    define_symbol_globals(symbols);
    define_primitives(kbd_macro_primitives);
}

void register_variables_kbd_macro()
{
    executing_kbd_macro = nil;
    define_forwarded_variables(kbd_macro_variables);
}

void kbd_macro_init()
{
    executing_kbd_macro = nil;
}
