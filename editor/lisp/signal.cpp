// How `throw' finds its `catch', and how `signal' finds the handler of a condition (catch.hpp).

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/value_stack.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/debugger.hpp"
#include "lisp/start_up_steps.hpp"
#include "lisp/suspension.hpp"
#include "text/buffer.hpp"

catch_frame* catch_chain;

// A list, innermost first. An entry is (FUNCTION) or, for a condition-case, the unbound marker and the clauses.
// The conses are reused, so nothing may keep references to them.
Lisp_Object active_handlers;

static constinit struct {
    symbol_global top_level{"top-level"};
} symbols;

// ---- Catches and throws

catch_frame::catch_frame(Lisp_Object tag)
    : tag(tag), value(nil), next(catch_chain), protection(gc_protect_chain),
      value_stack(value_stack_top), backtrace(backtrace_chain),
      native_stack_limit(::native_stack_limit), eval_depth(::eval_depth),
      binding_depth(::binding_depth())
{
    catch_chain = this;
}

catch_frame::~catch_frame()
{
    catch_chain = next;
}

[[noreturn]] static void leave_to(catch_frame* frame, Lisp_Object value)
{
    frame->value = value;
    // After runaway recursion, make room for the clean-up forms, which unwind_to_depth() runs.
    eval_depth = frame->eval_depth;
    use_emergency_stack();
    unwind_to_depth(frame->binding_depth);
    native_stack_limit = frame->native_stack_limit;
    catch_chain = frame->next;
    gc_protect_chain = frame->protection;
    cut_value_stack(frame->value_stack);
    backtrace_chain = frame->backtrace;
    throw lisp_exit{frame};
}

// (throw TAG VALUE)
// Make the innermost `catch' for TAG return VALUE.
Lisp_Object throw_to(Lisp_Object tag, Lisp_Object value)
{
    for (;;) {
        for (catch_frame* frame = catch_chain; frame; frame = frame->next)
            if (frame->tag == tag)
                leave_to(frame, value);
        signal(errors.no_catch, list_of_two(tag, value));
    }
}

// ---- condition-case

static Lisp_Object release_condition_case_entry(Lisp_Object cell)
{
    if (active_handlers == cell)
        active_handlers = cdr_of(cell);
    release_cons(car_of(cell));
    release_cons(cell);
    return nil;
}

Lisp_Object new_condition_case_entry(Lisp_Object handlers)
{
    return transient_cons(transient_cons(unbound_marker, handlers), active_handlers);
}

void activate_condition_case_entry(Lisp_Object cell)
{
    push_unwind_handler(release_condition_case_entry, cell);
    active_handlers = cell;
}

static void check_clauses(Lisp_Object handlers)
{
    for (Lisp_Object tail = handlers; tail != nil; tail = cdr(tail)) {
        Lisp_Object clause = car(tail);
        if (clause != nil &&
            !(is_cons(clause) && (is_symbol(car_of(clause)) || is_cons(car_of(clause)))))
            signal_error_with_object("Invalid condition handler", clause);
    }
}

static Lisp_Object run_condition_case_clause(Lisp_Object thrown, Lisp_Object variable)
{
    gc_protect guard(thrown);
    if (variable == nil)
        return progn(cdr_of(thrown));
    int depth = binding_depth();
    bind_dynamically(variable, car_of(thrown));
    return unwind_to_depth(depth, progn(cdr_of(thrown)));
}

Lisp_Object condition_case_core(Lisp_Object form, Lisp_Object variable, Lisp_Object handlers)
{
    check_symbol(variable);
    check_clauses(handlers);
    gc_protect guard(variable);
    bool threw;
    Lisp_Object value = call_with_handlers(handlers, [&] { return eval(form); }, &threw);
    return threw ? run_condition_case_clause(value, variable) : value;
}

// ---- Handlers that are called before anything is unwound

static Lisp_Object release_handler_function_entry(Lisp_Object cell)
{
    if (active_handlers == cell)
        active_handlers = cdr_of(cell);
    release_list(car_of(cell));
    release_cons(cell);
    return nil;
}

static void push_handler_function(Lisp_Object handler)
{
    Lisp_Object cell = transient_cons(transient_cons(handler, nil), active_handlers);
    push_unwind_handler(release_handler_function_entry, cell);
    active_handlers = cell;
}

// (call-with-condition-handler HANDLER FUNCTION &rest ARGS)
// Call FUNCTION with ARGS, and call HANDLER with each condition that FUNCTION signals but does not handle.
// When HANDLER returns, the search for a handler goes on.
static Lisp_Object call_with_condition_handler(int count, Lisp_Object* arguments)
{
    int depth = binding_depth();
    push_handler_function(arguments[0]);
    return unwind_to_depth(depth, funcall_core(count - 1, arguments + 1));
}

// ---- Signalling

static bool clause_matches(Lisp_Object specification, Lisp_Object conditions)
{
    if (specification == t)
        return true;
    if (!is_cons(specification))
        return memq_unchecked(specification, conditions) != nil;
    for (Lisp_Object tail = specification; is_cons(tail); tail = cdr_of(tail))
        if (memq_unchecked(car_of(tail), conditions) != nil)
            return true;
    return false;
}

static Lisp_Object matching_clause(Lisp_Object clauses, Lisp_Object conditions)
{
    for (Lisp_Object tail = clauses; is_cons(tail); tail = cdr_of(tail))
        if (is_cons(car_of(tail)) && clause_matches(car_of(car_of(tail)), conditions))
            return car_of(tail);
    return nil;
}

// Tries the debugger, then the handler in CELL. Returns the debugger's value, or the unbound marker if the
// next handler must be tried.
static Lisp_Object try_handler(Lisp_Object cell, signal_record& record)
{
    Lisp_Object entry = car_of(cell), outer = cdr_of(cell);
    if (car_of(entry) != unbound_marker) {
        Lisp_Object value = debugger_decision_for_condition(record, outer, true);
        if (value == unbound_marker && !native_stack_is_used_up())
            call_lisp_1(car_of(entry), cons(record.symbol, record.data));
        return value;
    }
    Lisp_Object clauses = cdr_of(entry);
    if (clauses == t)
        throw_to(cell, cons(record.symbol, record.data));
    bool every_error = clauses == errors.error;
    Lisp_Object clause = every_error ? nil : matching_clause(clauses, record.conditions);
    if (!every_error && clause == nil)
        return unbound_marker;
    Lisp_Object value = debugger_decision_for_condition(record, outer, !every_error);
    if (value != unbound_marker)
        return value;
    Lisp_Object condition = cons(record.symbol, record.data);
    throw_to(cell, every_error ? condition : cons(condition, cdr_of(clause)));
}

static Lisp_Object restore_active_handlers(Lisp_Object saved)
{
    return active_handlers = saved;
}

static Lisp_Object signal_core(Lisp_Object symbol, Lisp_Object data)
{
    if (!initialized)
        print_to_stderr("Error before initialization is complete!\n");
    lisp_assert(initialized);
    lisp_assert(!gc_in_progress);

    // While a handler runs, only the outer handlers are active.
    int depth = binding_depth();
    push_unwind_handler(restore_active_handlers, active_handlers);
    signal_record record{get(symbol, errors.error_conditions, nil), symbol, data};
    Lisp_Object rest = active_handlers;
    gc_protect guard(record.conditions, record.symbol, record.data);
    for (; is_cons(rest); rest = cdr_of(rest)) {
        active_handlers = cdr_of(rest);
        Lisp_Object value = try_handler(rest, record);
        if (value != unbound_marker)
            return unwind_to_depth(depth, value);
    }
    debugger_decision_for_condition(record, nil, false);
    print_error_in_batch_mode(cons(symbol, data)); // the throw to `top-level' does not pass it on
    for (;;) {
        for (catch_frame* frame = catch_chain; frame; frame = frame->next)
            if (frame->tag == symbols.top_level)
                leave_to(frame, t);
        really_early_error_handler(cons(symbol, data));
    }
}

// (signal ERROR-SYMBOL DATA)
// Signal a condition: the innermost handler for ERROR-SYMBOL receives (ERROR-SYMBOL . DATA).
// This returns only when a debugger returns a value for it.
Lisp_Object signal(Lisp_Object symbol, Lisp_Object data)
{
    gc_protect guard(symbol, data);
    if (errors_suspended != nil)
        leave_suspended_call(symbol, data);
    return signal_core(symbol, data);
}

uint32_t quits_by_character;

void signal_quit_now()
{
    if (quit_flag == shared.critical)
        debug_next_quit = true;
    quit_flag = nil;
    ++quits_by_character;
    fake_quit_char_pending = 0; // the character must not be read as a key too
    signal(errors.quit, nil);
}

static bool quit_is_wanted_and_allowed()
{
    return quit_flag != nil &&
           (inhibit_quit == nil || quit_flag == shared.critical || trapped_call_must_be_quit());
}

bool quit_is_due()
{
    quit_check_if_signalled();
    return quit_is_wanted_and_allowed();
}

void quit_check_slow()
{
    // Keep the current buffer's record: the caller may still use it if the buffer is killed here.
    Lisp_Object scanned = current_buffer();
    gc_protect guard(scanned);
    if (async_event_pending)
        check_async_happenings();
    if (quit_is_wanted_and_allowed())
        signal_quit_now();
}

constinit primitive signal_primitives[] = {
    {"throw", throw_to},
    {"signal", signal},
    {"call-with-condition-handler", call_with_condition_handler, required(2)},
};

void define_signal_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(signal_primitives);
}
