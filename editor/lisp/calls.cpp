// Hooks, and calls into Lisp with another buffer current or with errors turned into warnings.

#include "lisp/calls.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/value_stack.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/catch.hpp"
#include "lisp/format.hpp"
#include "lisp/printer.hpp"
#include "lisp/start_up_steps.hpp"
#include "text/buffer.hpp"

#include <chrono>

using std::chrono::steady_clock;

static constinit struct {
    symbol_global lambda{"lambda"}, inhibit_quit{"inhibit-quit"};
} symbols;

Lisp_Object apply_to_list(Lisp_Object function, Lisp_Object arguments)
{
    if (arguments == nil)
        return call_lisp_0(function);
    Lisp_Object args[] = {function, arguments};
    gc_protect_array guard(args, 2);
    return apply(2, args);
}

// ---- With another buffer current

Lisp_Object set_buffer_if_live(Lisp_Object object)
{
    if (is<buffer>(object) && as<buffer>(object)->live())
        set_buffer(object);
    return nil;
}

static void enter_buffer(buffer* b)
{
    if (b == current_buffer_record)
        return;
    push_unwind_handler(set_buffer_if_live, buffer_to_lisp(current_buffer_record));
    make_buffer_current(b);
}

Lisp_Object call_lisp_in_buffer(buffer* b, int count, Lisp_Object* function_and_arguments)
{
    int depth = binding_depth();
    enter_buffer(b);
    return unwind_to_depth(depth, funcall_core(count, function_and_arguments));
}

static Lisp_Object eval_form_in_buffer(buffer* b, Lisp_Object form)
{
    int depth = binding_depth();
    enter_buffer(b);
    return unwind_to_depth(depth, eval(form));
}

// ---- With errors turned into warnings

struct trapped_call {
    const char* warning_text;
    Lisp_Object hook = nil; // the hook variable to clear after an error; nil: none
    bool allow_quit = false;
};

// Wraps around after more than a day.
static int milliseconds_now()
{
    auto now = steady_clock::now().time_since_epoch();
    return int(std::chrono::duration_cast<std::chrono::milliseconds>(now).count() &
               most_positive_integer);
}

static bool is_second_ago(int time)
{
    return ((milliseconds_now() - time) & most_positive_integer) >= 1000;
}

call_watch watch_call()
{
    return {milliseconds_now(), quits_by_character};
}

bool call_watch::was_quit() const
{
    return quits_by_character != quits_before;
}
bool call_watch::seems_endless() const
{
    return was_quit() && is_second_ago(started);
}

Lisp_Object text_for_report(Lisp_Object object, Lisp_Object (*describe)(Lisp_Object))
{
    bool threw;
    Lisp_Object text = call_with_handlers(t, [&] { return describe(object); }, &threw);
    return threw ? string_from_zstring("(an error whose data cannot be printed)") : text;
}

void queue_error_warning(const char* warning_text, Lisp_Object condition)
{
    Lisp_Object text =
        text_for_report(condition, [](Lisp_Object x) { return prin1_to_string(x, t); });
    queue_warning_formatted(errors.error, shared.warning, "%s: %s",
                            warning_text ? warning_text : "error", as_string(text).data);
}

static Lisp_Object note_trapped_error(const trapped_call& call, const call_watch& watch,
                                      Lisp_Object condition)
{
    gc_protect guard(condition);
    bool is_quit = car_of(condition) == errors.quit;
    if (is_quit && call.allow_quit && !watch.seems_endless())
        return signal(errors.quit, cdr_of(condition));
    if (watch.was_quit())
        discard_input(); // typed before C-g
    if (call.hook != nil)
        set(call.hook, nil);
    if (is_quit && call.hook == nil)
        echo_message("Quit");
    else
        queue_error_warning(call.warning_text, condition);
    return unbound_marker;
}

// An unwind handler that does nothing. trap_errors() puts it just after its own binding of `inhibit-quit', to tell that
// binding from those of Lisp programs. The handler's argument is the time when C-g was first noticed, or nil.
static Lisp_Object mark_trapped_call(Lisp_Object)
{
    return nil;
}

static binding_stack_entry* trapped_call_that_inhibits_quit()
{
    int depth = binding_stack_depth;
    while (depth > 0 && binding_stack[depth - 1].symbol != symbols.inhibit_quit)
        --depth;
    binding_stack_entry* mark = &binding_stack[depth];
    bool is_mark = depth > 0 && depth < binding_stack_depth && mark->function == mark_trapped_call;
    return is_mark ? mark : nullptr;
}

bool trapped_call_inhibits_quit()
{
    return trapped_call_that_inhibits_quit() != nullptr;
}

bool trapped_call_must_be_quit()
{
    binding_stack_entry* mark = trapped_call_that_inhibits_quit();
    if (mark && mark->saved == nil)
        mark->saved = box_int(milliseconds_now());
    return mark && is_second_ago(unbox_int(mark->saved));
}

template <class Body> static Lisp_Object trap_errors(const trapped_call& call, Body body)
{
    int depth = binding_depth();
    call_watch watch = watch_call();
    if (!call.allow_quit) {
        bind_dynamically(symbols.inhibit_quit, t);
        push_unwind_handler(mark_trapped_call, nil);
    }
    bool threw;
    Lisp_Object value = call_with_every_error_caught(body, &threw);
    return unwind_to_depth(depth, threw ? note_trapped_error(call, watch, value) : value);
}

Lisp_Object eval_in_buffer_trapping_errors(const char* warning_text, buffer* b, Lisp_Object form)
{
    gc_protect guard(form);
    return trap_errors({warning_text}, [&] { return eval_form_in_buffer(b, form); });
}

static bool is_undefined_function(Lisp_Object function)
{
    if (!is_symbol(function))
        return false;
    Lisp_Object definition = as_symbol(function).function;
    return definition == nil || definition == unbound_marker;
}

template <class... Argument>
static Lisp_Object call_trapping_errors(const char* warning_text, Lisp_Object function,
                                        Argument... argument)
{
    if (is_undefined_function(function))
        return nil;
    return trap_errors({warning_text}, [&] { return call_lisp(function, argument...); });
}

Lisp_Object call_lisp_0_trapping_errors(const char* warning_text, Lisp_Object function)
{
    return call_trapping_errors(warning_text, function);
}
Lisp_Object call_lisp_1_trapping_errors(const char* warning_text, Lisp_Object function,
                                        Lisp_Object argument)
{
    return call_trapping_errors(warning_text, function, argument);
}
Lisp_Object call_lisp_2_trapping_errors(const char* warning_text, Lisp_Object function,
                                        Lisp_Object first, Lisp_Object second)
{
    return call_trapping_errors(warning_text, function, first, second);
}

static Lisp_Object run_trapped_hook(const trapped_call& call, Lisp_Object hook)
{
    if (!initialized || preparing_for_armageddon)
        return nil;
    if (Lisp_Object value = symbol_current_value(hook); value == nil || value == unbound_marker)
        return nil;
    return trap_errors(call, [&] { return run_hook_dropping_mistakes(1, &hook, hook_mode::all); });
}

Lisp_Object run_hook_trapping_errors(const char* warning_text, Lisp_Object hook_symbol)
{
    return run_trapped_hook({warning_text}, hook_symbol);
}

Lisp_Object run_hook_disabling_on_error(const char* warning_text, Lisp_Object hook_symbol,
                                        bool allow_quit)
{
    return run_trapped_hook({warning_text, hook_symbol, allow_quit}, hook_symbol);
}

// ---- Hooks

static bool goes_on(hook_mode mode, Lisp_Object result)
{
    return mode == hook_mode::all || (mode == hook_mode::until_success) == (result == nil);
}

static bool is_one_function(Lisp_Object value)
{
    return !is_cons(value) || car_of(value) == symbols.lambda;
}

static void warn_of_hook(Lisp_Object hook, const char* what_is_done, Lisp_Object error)
{
    std::string text =
        std::string("Error in `") + symbol_name_of(hook).data + "' (" + what_is_done + ")";
    queue_error_warning(text.c_str(), error);
}

static Lisp_Object without_function(Lisp_Object function, Lisp_Object value)
{
    if (is_one_function(value))
        return value == function ? nil : value;
    return delq(function, copy_sequence(value));
}

static void take_out_of_hook(Lisp_Object hook, Lisp_Object function, Lisp_Object error)
{
    gc_protect guard(function, error);
    set_default(hook, without_function(function, symbol_default_value(hook)));
    set(hook, without_function(function, symbol_current_value(hook)));
    warn_of_hook(hook, "removing the function", error);
}

// Calls FUNCTION with a copy of the hook's arguments, since FUNCTION may change them. DROPPED lists the errors after
// which FUNCTION is removed from the hook, in the form that call_with_handlers() takes.
static Lisp_Object call_hook_function(Lisp_Object function, int count, const Lisp_Object* args,
                                      Lisp_Object dropped)
{
    value_stack_scope scope;
    Lisp_Object* copy = value_stack_take(count);
    copy[0] = function;
    for (int i = 1; i < count; ++i)
        copy[i] = args[i];
    if (dropped == nil)
        return funcall_core(count, copy);
    gc_protect guard(function);
    bool failed;
    Lisp_Object value =
        call_with_handlers(dropped, [=] { return funcall_core(count, copy); }, &failed);
    if (!failed)
        return value;
    take_out_of_hook(args[0], function, car_of(value));
    return t;
}

Lisp_Object run_hook_args_in_buffer(buffer* b, int count, Lisp_Object* args, hook_mode mode,
                                    Lisp_Object dropped)
{
    if (!initialized || preparing_for_armageddon)
        return nil;
    lisp_assert(!gc_in_progress);
    Lisp_Object hook = args[0];
    Lisp_Object value = symbol_value_seen_from_buffer(hook, buffer_to_lisp(b));
    Lisp_Object result = box_bool(mode == hook_mode::until_failure);
    if (value == unbound_marker || value == nil)
        return result;
    if (is_one_function(value))
        return call_hook_function(value, count, args, dropped);

    Lisp_Object global = nil;
    gc_protect guard(hook, value, global, dropped);
    for (; is_cons(value) && goes_on(mode, result); value = cdr_of(value)) {
        if (car_of(value) != t) {
            result = call_hook_function(car_of(value), count, args, dropped);
            continue;
        }
        // t stands for the functions in the hook's default value.
        global = symbol_default_value(hook);
        if (global != unbound_marker && global != nil && is_one_function(global)) {
            result = call_hook_function(global, count, args, dropped);
            continue;
        }
        for (; is_cons(global) && goes_on(mode, result); global = cdr_of(global))
            if (car_of(global) != t)
                result = call_hook_function(car_of(global), count, args, dropped);
    }
    return result;
}

Lisp_Object run_hook_args_with_mode(int count, Lisp_Object* args, hook_mode mode)
{
    return run_hook_args_in_buffer(current_buffer_record, count, args, mode);
}

Lisp_Object run_hook_symbol(Lisp_Object hook_symbol)
{
    run_hook_args_with_mode(1, &hook_symbol, hook_mode::all);
    return nil;
}

static constinit call_watch watched_hook{};

static Lisp_Object end_watch(Lisp_Object hook)
{
    if (watched_hook.seems_endless()) {
        set(hook, nil);
        warn_of_hook(hook, "setting hook to nil", list_of_one(errors.quit));
    }
    return nil;
}

void watch_for_endless_hook(Lisp_Object hook)
{
    watched_hook = watch_call();
    push_unwind_handler(end_watch, hook);
}

// The errors after which a function is removed from its hook, in the form that call_with_handlers() takes.
static Lisp_Object mistakes;

Lisp_Object run_hook_dropping_mistakes(int count, Lisp_Object* args, hook_mode mode, bool any_error)
{
    Lisp_Object dropped = any_error ? list_of_one(list_of_one(errors.error)) : mistakes;
    return run_hook_args_in_buffer(current_buffer_record, count, args, mode, dropped);
}

// (run-hooks &rest HOOKS)
// Run each hook in HOOKS: call the functions that its value names, without arguments.
static Lisp_Object run_hooks(int count, Lisp_Object* hooks)
{
    for (int i = 0; i < count; ++i)
        run_hook_symbol(hooks[i]);
    return nil;
}

// (run-hook-with-args HOOK &rest ARGS)
// Call each function of HOOK with ARGS.
static Lisp_Object run_hook_with_args(int count, Lisp_Object* args)
{
    return run_hook_args_with_mode(count, args, hook_mode::all);
}

// (run-hook-with-args-until-success HOOK &rest ARGS)
// Call the functions of HOOK with ARGS until one returns non-nil, and return that.
static Lisp_Object run_hook_with_args_until_success(int count, Lisp_Object* args)
{
    return run_hook_args_with_mode(count, args, hook_mode::until_success);
}

// (run-hook-with-args-until-failure HOOK &rest ARGS)
// Call the functions of HOOK with ARGS until one returns nil.
// Return nil if one did, else non-nil.
static Lisp_Object run_hook_with_args_until_failure(int count, Lisp_Object* args)
{
    return run_hook_args_with_mode(count, args, hook_mode::until_failure);
}

// ---- Warnings

static constinit struct {
    symbol_global display_warning{"display-warning"};
} warning_symbols;

Lisp_Object queued_warnings; // ((CLASS LEVEL MESSAGE) ...), oldest first
static Lisp_Object queued_warnings_tail;
static bool flushing_warnings;

void queue_warning(Lisp_Object warning_class, Lisp_Object level, Lisp_Object message)
{
    Lisp_Object cell = list_of_one(list_of_three(warning_class, level, message));
    if (queued_warnings == nil)
        queued_warnings = cell;
    else
        cdr_of(queued_warnings_tail) = cell;
    queued_warnings_tail = cell;
}

void queue_warning_formatted_va(Lisp_Object warning_class, Lisp_Object level, const char* format,
                                format_arguments arguments)
{
    queue_warning(warning_class, level, format_to_lisp_string_va(format, nil, -1, arguments));
}

static Lisp_Object end_warning_flush(Lisp_Object)
{
    flushing_warnings = false;
    return nil;
}

static void show_oldest_warning()
{
    Lisp_Object entry = car_of(queued_warnings);
    queued_warnings = cdr_of(queued_warnings);
    if (queued_warnings == nil)
        queued_warnings_tail = nil;
    Lisp_Object warning_class = car_of(entry), level = car_of(cdr_of(entry)),
                message = car_of(cdr_of(cdr_of(entry)));
    gc_protect guard(warning_class, level, message);
    if (!is_string(message))
        message = text_for_report(message, [](Lisp_Object x) {
            return is_cons(x) ? error_message_string(x) : prin1_to_string(x, nil);
        });
    call_lisp_3(warning_symbols.display_warning, warning_class, message, level);
}

void show_queued_warnings()
{
    // Warnings wait until the library defines `display-warning'.
    if (flushing_warnings || as_symbol(warning_symbols.display_warning).function == unbound_marker)
        return;
    while (queued_warnings != nil) {
        int depth = binding_depth();
        push_unwind_handler(end_warning_flush, nil);
        flushing_warnings = true;
        show_oldest_warning();
        unwind_to_depth(depth);
    }
}

constinit primitive call_primitives[] = {
    {"run-hooks", run_hooks, required(1)},
    {"run-hook-with-args", run_hook_with_args, required(1)},
    {"run-hook-with-args-until-success", run_hook_with_args_until_success, required(1)},
    {"run-hook-with-args-until-failure", run_hook_with_args_until_failure, required(1)},
};

void define_call_primitives()
{
    define_symbol_globals(symbols);
    define_symbol_globals(warning_symbols);
    define_primitives(call_primitives);
}

void define_call_variables()
{
    queued_warnings = queued_warnings_tail = nil;
    flushing_warnings = false;
    register_static_root(&queued_warnings);
    register_static_root(&queued_warnings_tail);
    mistakes = list_of_one(list_of_one(
        cons(errors.void_variable, list_of_three(errors.void_function, errors.invalid_function,
                                                 errors.wrong_number_of_arguments))));
    register_static_root(&mistakes);
}
