#include "lisp/debugger.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/printer.hpp"

#include <algorithm>

Lisp_Object debug_on_error, debug_on_signal;
bool debug_next_quit;
static bool debug_on_quit;
bool debugger_active;

static Lisp_Object stack_trace_on_error, stack_trace_on_signal, debugger;

static constinit struct {
    symbol_global debugger{"debugger"}, debug_on_error{"debug-on-error"},
        debug_on_signal{"debug-on-signal"}, stack_trace_on_error{"stack-trace-on-error"},
        stack_trace_on_signal{"stack-trace-on-signal"};
} symbols;

static bool includes(Lisp_Object variable, Lisp_Object conditions)
{
    if (!is_cons(variable))
        return variable != nil;
    for (Lisp_Object tail = variable; is_cons(tail); tail = cdr_of(tail))
        if (memq_unchecked(car_of(tail), conditions) != nil)
            return true;
    return false;
}

// Without this, an error in a stack trace or in the debugger would start them again.
static void bind_debugger_variables_to_nil()
{
    for (const symbol_global* symbol : {&symbols.debug_on_error, &symbols.stack_trace_on_error,
                                        &symbols.debug_on_signal, &symbols.stack_trace_on_signal})
        bind_dynamically(*symbol, nil);
}

static void show_stack_trace(signal_record& record)
{
    int depth = binding_depth();
    bind_debugger_variables_to_nil();
    call_with_output_to_temp_buffer(
        "*Backtrace*", [](Lisp_Object) { return backtrace(nil, t); }, nil, nil);
    unwind_to_depth(depth);
    record.stack_trace_shown = true;
}

static bool enables_debugger(const signal_record& record, Lisp_Object variable)
{
    return record.symbol == errors.quit ? debug_on_quit || debug_next_quit
                                        : includes(variable, record.conditions);
}

static Lisp_Object debug_condition(signal_record& record)
{
    debug_next_quit = false;
    bind_debugger_variables_to_nil();
    record.debugger_entered = true;
    return enter_debugger(list_of_two(errors.error, cons(record.symbol, record.data)));
}

Lisp_Object debugger_decision_for_condition(signal_record& record, Lisp_Object handlers,
                                            bool only_signal_variables)
{
    if (debugger_active)
        return unbound_marker;
    int depth = binding_depth();
    Lisp_Object saved_handlers = active_handlers;
    gc_protect guard(saved_handlers);
    active_handlers = handlers;
    Lisp_Object result = unbound_marker;

    if (!only_signal_variables && !record.stack_trace_shown &&
        includes(stack_trace_on_error, record.conditions))
        show_stack_trace(record);
    if (!only_signal_variables && !record.debugger_entered &&
        enables_debugger(record, debug_on_error))
        result = debug_condition(record);
    if (!record.stack_trace_shown && includes(stack_trace_on_signal, record.conditions))
        show_stack_trace(record);
    if (!record.debugger_entered && enables_debugger(record, debug_on_signal))
        result = debug_condition(record);

    active_handlers = saved_handlers;
    return unwind_to_depth(depth, result);
}

static Lisp_Object restore_debugger_active(Lisp_Object saved)
{
    debugger_active = saved != nil;
    return nil;
}

void keep_debugger_out()
{
    push_unwind_handler(restore_debugger_active, box_bool(debugger_active));
    debugger_active = true;
}

Lisp_Object enter_debugger(Lisp_Object arguments)
{
    max_lisp_eval_depth = std::max(max_lisp_eval_depth, eval_depth + 20);
    max_specpdl_size = std::max(max_specpdl_size, binding_depth() + 40);
    debug_on_next_call = false;
    int depth = binding_depth();
    keep_debugger_out();
    bool threw;
    gc_protect guard(arguments);
    Lisp_Object value = call_under_catch(
        symbols.debugger, [&] { return apply_to_list(debugger, arguments); }, &threw);
    return unwind_to_depth(depth, threw ? unbound_marker : value);
}

constinit forwarded_variable debugger_variables[] = {
    // *Non-nil means enter the debugger for an error that nothing handles.
    // If it is a list of condition names, only these conditions count.
    {"debug-on-error", debug_on_error},
    // *Like `debug-on-error', but also for errors that are handled.
    {"debug-on-signal", debug_on_signal},
    // *Non-nil means enter the debugger when the user quits.
    {"debug-on-quit", debug_on_quit},
    // *Non-nil means show a stack trace for an error that nothing handles.
    // If it is a list of condition names, only these conditions count.
    {"stack-trace-on-error", stack_trace_on_error},
    // *Like `stack-trace-on-error', but also for errors that are handled.
    {"stack-trace-on-signal", stack_trace_on_signal},
    // The function that enters the debugger; its arguments describe the reason.
    {"debugger", debugger},
};

void define_debugger_variables()
{
    debug_on_error = debug_on_signal = stack_trace_on_error = stack_trace_on_signal = debugger =
        nil;
    define_symbol_globals(symbols);
    define_forwarded_variables(debugger_variables);
}
