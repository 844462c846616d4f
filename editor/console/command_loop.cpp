// The command loop. It evaluates `top-level' once, and then reads events and acts on them. An error ends only the
// command that it is in. In batch mode, the program ends after `top-level'.

#include "console/command_loop.hpp"

#include "console/command_builder.hpp"
#include "console/console.hpp"
#include "console/event_source.hpp"
#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/debugger.hpp"
#include "lisp/eval.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"
#include "text/undo.hpp"

#include <string>
#include <unistd.h>

static Lisp_Object top_level, disabled_command_hook, leave_window_hook, enter_window_hook;

static constinit struct {
    symbol_global top_level{"top-level"}, load{"load"}, command_error{"command-error"},
        external_debugging_output{"external-debugging-output"}, inhibit_quit{"inhibit-quit"},
        standard_output{"standard-output"}, standard_input{"standard-input"}, exit{"exit"},
        command_loop_1{"command-loop-1"}, disabled_command_hook{"disabled-command-hook"};
} symbols;

// (really-early-error-handler DATA)
// Report the unhandled error DATA with a backtrace, and end the program.
static Lisp_Object report_early_error(Lisp_Object condition)
{
    print_to_stderr("*** Error in Tessel initialization");
    print(condition, symbols.external_debugging_output);
    print_to_stderr("*** Backtrace\n");
    backtrace(symbols.external_debugging_output, t);
    print_to_stderr("*** Killing Tessel\n");
    return kill_quill(box_int(-1));
}

void really_early_error_handler(Lisp_Object condition)
{
    report_early_error(condition);
}

void print_error_in_batch_mode(Lisp_Object condition)
{
    if (noninteractive)
        print_to_stderr("%s\n", as_string(text_for_report(condition, error_message_string)).data);
}

// A file in the current directory is preferred to one in the load path.
static Lisp_Object file_to_load(Lisp_Object name)
{
    Lisp_Object here = expand_file_name(name);
    return os_access(as_string(here).data, R_OK) == 0 ? here : name;
}

// ---- Errors in commands

static void show_error(Lisp_Object condition)
{
    ding(nil, nil, nil);
    region_deactivate_if_active();
    discard_input();
    int depth = binding_depth();
    bind_dynamically(symbols.inhibit_quit, t);
    set(symbols.standard_output, t);
    set(symbols.standard_input, t);
    executing_kbd_macro = nil;
    echo_area_clear(selected_frame(), nil, false);
    auto describe = [](Lisp_Object data) { return prin1_to_string(data, nil); };
    echo_message("Error: %s", as_string(text_for_report(condition, describe)).data);
    quit_check_if_signalled();
    quit_flag = nil;
    unwind_to_depth(depth);
}

static void handle_command_error(Lisp_Object condition)
{
    gc_protect guard(condition);
    quit_check_if_signalled();
    quit_flag = nil;
    if (follow_function_indirection(symbols.command_error, false) != unbound_marker)
        call_lisp_1(symbols.command_error, condition);
    else
        show_error(condition);
}

// ---- The loop

// Clears a message that hides a question, after two seconds or when the user types.
static void let_message_pass()
{
    if (!selected_frame_asks() || !echo_area_shows_text())
        return;
    int depth = binding_depth();
    begin_no_quit_check();
    sit_for(box_int(2), nil);
    echo_area_clear(selected_frame(), nil, false);
    unwind_to_depth(depth);
}

void make_selected_buffer_current()
{
    Lisp_Object w = selected_window_or_nil();
    if (is_window(w) && is<buffer>(as<window>(w)->shown_buffer))
        make_buffer_current(as<buffer>(as<window>(w)->shown_buffer));
}

static bool is_single_key_macro(Lisp_Object macro)
{
    return (is_string(macro) || is_vector(macro)) && length(macro) == box_int(1);
}

// (command-loop-1)
// Read events and act on them until an error or a throw.
static Lisp_Object command_loop_1()
{
    Lisp_Object event = make_event();
    gc_protect guard(event);
    if (!is_single_key_macro(executing_kbd_macro))
        last_command = t;
    for (;;) {
        debug_on_next_call = false; // stepping in the debugger ends with the command
        make_selected_buffer_current();
        quit_check();
        let_message_pass();
        next_event(event, nil);
        make_selected_buffer_current(); // a timeout may have selected another window
        dispatch_event(event);
    }
}

static Lisp_Object command_loop_entry()
{
    return call_lisp_0(symbols.command_loop_1);
}

// A timeout can start a command loop while the user is typing a key sequence. So call this when a
// command loop starts and when it ends.
static void forget_half_typed_keys()
{
    console* c = selected_console_or_null();
    reset_command_builder(c, false);
    c->prefix_arg = nil;
}

static Lisp_Object end_command_loop(Lisp_Object)
{
    forget_half_typed_keys();
    return nil;
}

Lisp_Object run_command_loop(bool catch_errors)
{
    if (!catch_errors)
        return command_loop_entry();
    push_unwind_handler(end_command_loop, nil);
    bind_change_author(change_author::command);
    for (;;) {
        forget_half_typed_keys();
        bool failed;
        Lisp_Object condition = call_with_every_error_caught(command_loop_entry, &failed);
        if (failed)
            handle_command_error(condition);
    }
}

// ---- Recursive edits

int command_loop_level;

static Lisp_Object end_recursive_edit(Lisp_Object buffer_or_nil)
{
    if (buffer_or_nil != nil)
        set_buffer_if_live(buffer_or_nil);
    --command_loop_level;
    mark_changed_everywhere(change_kind::modeline);
    return nil;
}

// (recursive-edit)
// Let the user edit until a command throws to `exit'.
// If it throws t, signal `quit'.
static Lisp_Object recursive_edit()
{
    Lisp_Object w = selected_window_or_nil(), buffer = current_buffer();
    bool is_shown = is_window(w) && as<window>(w)->shown_buffer == buffer;
    int depth = binding_depth();
    ++command_loop_level;
    mark_changed_everywhere(change_kind::modeline);
    push_unwind_handler(end_recursive_edit, is_shown ? nil : buffer);
    bind_dynamically(symbols.standard_output, t);
    bind_dynamically(symbols.standard_input, t);
    Lisp_Object thrown = call_under_catch(symbols.exit, [] { return run_command_loop(true); });
    if (thrown == t)
        signal(errors.quit, nil);
    return unwind_to_depth(depth);
}

// ---- The first loop

static bool has_real_device()
{
    console* c = selected_console_or_null();
    return c && c->live() && c->ops->console_type_symbol != shared.stream;
}

static void run_top_level_form()
{
    bool failed = false, thrown = false;
    Lisp_Object value = call_under_catch(
        symbols.top_level,
        [&] { return call_with_every_error_caught([] { return eval(top_level); }, &failed); },
        &thrown);
    gc_protect guard(value);
    if (noninteractive) {
        if (failed)
            print_error_in_batch_mode(value);
        kill_quill(failed || thrown ? box_int(1) : t);
    }
    if (!has_real_device()) {
        show_queued_warnings(); // they may say why there is no device
        if (failed)
            print_to_stderr("%s\n", as_string(text_for_report(value, error_message_string)).data);
        kill_quill(box_int(-1));
    }
    if (failed)
        call_under_catch(symbols.top_level, [&] {
            handle_command_error(value);
            return nil;
        });
}

void enter_first_command_loop(Lisp_Object load_file)
{
    if (load_file != nil)
        top_level = list_of_two(symbols.load, file_to_load(load_file));
    if (top_level == nil) {
        echo_message("\ntquill can only be run in -batch mode.");
        noninteractive = true;
        kill_quill(box_int(-1));
    }
    run_top_level_form();
    for (;;) {
        command_loop_level = 0;
        executing_kbd_macro = nil; // Lisp code may have set it
        mark_changed_everywhere(change_kind::modeline);
        call_under_catch(symbols.top_level, [] { return run_command_loop(true); });
    }
}

constinit primitive command_loop_primitives[] = {
    {"really-early-error-handler", report_early_error},
    {"recursive-edit", recursive_edit, interactive("")},
    {"command-loop-1", command_loop_1},
};

constinit forwarded_variable command_loop_variables[] = {
    // The form that is evaluated when the program has started.
    {"top-level", top_level},
    // How many recursive edits are in progress.
    {"command-loop-level", command_loop_level},
    // Called in place of a command that is disabled.
    {"disabled-command-hook", disabled_command_hook},
    // A hook for Lisp programs; the editor itself does not run it.
    {"leave-window-hook", leave_window_hook},
    // A hook for Lisp programs; the editor itself does not run it.
    {"enter-window-hook", enter_window_hook},
};

void register_symbols_command_loop()
{
    define_symbol_globals(symbols);
    define_primitives(command_loop_primitives);
}

void register_variables_command_loop()
{
    top_level = leave_window_hook = enter_window_hook = nil;
    disabled_command_hook = symbols.disabled_command_hook;
    define_forwarded_variables(command_loop_variables);
}
