// The evaluator. `eval' and `funcall' run more often than any other code of the editor, so they are written
// for speed.

#include "lisp/eval.hpp"

#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/pure_space.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/value_stack.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/debugger.hpp"
#include "lisp/printer.hpp"
#include "lisp/start_up_steps.hpp"
#include "lisp/suspension.hpp"

#include <atomic>
#include <sys/resource.h>

backtrace_record* backtrace_chain;
int eval_depth;
int max_lisp_eval_depth = 500;
bool debug_on_next_call;
Lisp_Object autoload_undo_list;

static constinit struct {
    symbol_global lambda{"lambda"}, macro{"macro"}, autoload{"autoload"}, and_rest{"&rest"},
        and_optional{"&optional"}, exit{"exit"}, load{"load"}, features{"features"};
} symbols;

// ---- Before a call

// Evaluation beyond native_stack_limit signals an error. Handling that error may use the stack up to
// emergency_stack_limit.
uintptr_t native_stack_limit;
static uintptr_t emergency_stack_limit;

void begin_native_stack(size_t size)
{
    uintptr_t here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    native_stack_limit = here - size / 8 * 7;
    emergency_stack_limit = here - size / 32 * 31;
}

// Called from the main function, near the base of the stack.
void startup_native_stack_limit()
{
    rlimit limit;
    size_t size = 8 << 20;
    if (getrlimit(RLIMIT_STACK, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY)
        size = limit.rlim_cur;
    begin_native_stack(size);
}

void use_emergency_stack()
{
    native_stack_limit = emergency_stack_limit;
}

static inline uintptr_t native_stack_depth()
{
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
}

bool native_stack_is_used_up()
{
    return native_stack_depth() < emergency_stack_limit;
}

void check_native_stack()
{
    if (native_stack_depth() >= native_stack_limit)
        return;
    use_emergency_stack();
    signal_error_formatted("Lisp nesting exceeds the native stack");
}

__attribute__((noinline, cold)) static void quit_check_and_collect(Lisp_Object form)
{
    gc_protect guard(form);
    quit_check();
    if (collection_is_due())
        collect_garbage();
}

static inline void quit_check_and_collect_if_due(Lisp_Object form)
{
    bool due = (async_event_pending != 0) | (quit_flag != nil) | collection_is_due();
    if (__builtin_expect(due, 0))
        quit_check_and_collect(form);
}

__attribute__((noinline, cold)) static void eval_depth_exceeded()
{
    if (max_lisp_eval_depth < 100)
        max_lisp_eval_depth = 100;
    if (eval_depth > max_lisp_eval_depth)
        signal_error_formatted("Lisp nesting exceeds `max-lisp-eval-depth'");
}

static inline void enter_call(backtrace_record& record)
{
    record.next = backtrace_chain;
    record.binding_depth = binding_depth();
    record.debug_on_exit = false;
    // The profiler's signal handler reads the chain, so fill the record before it is linked.
    std::atomic_signal_fence(std::memory_order_release);
    backtrace_chain = &record;
}

__attribute__((noinline, cold)) static void debug_call(backtrace_record& record, Lisp_Object reason)
{
    debug_on_next_call = false;
    record.debug_on_exit = true;
    enter_debugger(list_of_one(reason));
}

__attribute__((noinline, cold)) static Lisp_Object debug_exit(Lisp_Object value)
{
    Lisp_Object replacement = enter_debugger(list_of_two(symbols.exit, value));
    return replacement == unbound_marker ? value : replacement;
}

static inline Lisp_Object leave_call(backtrace_record& record, Lisp_Object value)
{
    --eval_depth;
    if (__builtin_expect(record.debug_on_exit, 0))
        value = debug_exit(value);
    backtrace_chain = record.next;
    std::atomic_signal_fence(std::memory_order_release);
    return value;
}

static Lisp_Object wrong_argument_count(Lisp_Object function, int count)
{
    return signal(errors.wrong_number_of_arguments, list_of_two(function, box_int(count)));
}

static Lisp_Object invalid_function(Lisp_Object function)
{
    return signal(errors.invalid_function, list_of_one(function));
}

// ---- Calling primitives

Lisp_Object subr_call_fixed(const subr& record, Lisp_Object* a)
{
    const auto& f = record.function;
    switch (record.max_args) {
    case 0:
        return f.f0();
    case 1:
        return f.f1(a[0]);
    case 2:
        return f.f2(a[0], a[1]);
    case 3:
        return f.f3(a[0], a[1], a[2]);
    case 4:
        return f.f4(a[0], a[1], a[2], a[3]);
    case 5:
        return f.f5(a[0], a[1], a[2], a[3], a[4]);
    case 6:
        return f.f6(a[0], a[1], a[2], a[3], a[4], a[5]);
    case 7:
        return f.f7(a[0], a[1], a[2], a[3], a[4], a[5], a[6]);
    case 8:
        return f.f8(a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7]);
    }
    lisp_assert(!"a primitive with more than 8 fixed arguments");
    return nil;
}

static bool accepts(const subr& record, int count)
{
    return count >= record.min_args && (record.max_args < 0 || count <= record.max_args);
}

// ---- eval

static int count_arguments(Lisp_Object list)
{
    int count = 0;
    Lisp_Object tail = list;
    for (; is_cons(tail) && count < 1000; tail = cdr_of(tail))
        ++count;
    // If `tail' is not nil, the list is long, circular or dotted. `length' lets the user quit, and
    // signals an error for a dotted list.
    return tail == nil ? count : unbox_int(length(list));
}

// Puts the values of COUNT arguments on the value stack, which protects them from the collector. Until a value is
// known, its place holds the rest of LIST: if the evaluation changes the form, nothing else protects that rest.
static inline Lisp_Object* eval_arguments(Lisp_Object list, int count)
{
    Lisp_Object* args = value_stack_top;
    for (int i = 0; i < count; ++i) {
        Lisp_Object* place = value_stack_take(1);
        *place = list;
        Lisp_Object value = eval(car(list));
        list = cdr(list); // not cdr_of: an evaluation may have shortened the list
        *place = value;
    }
    return args;
}

// Adds nil for each missing optional argument.
static inline void pad_arguments(int count, int wanted)
{
    if (count < wanted)
        value_stack_take(wanted - count);
}

static Lisp_Object eval_subr_form(const subr& record, Lisp_Object list, int count,
                                  backtrace_record& call)
{
    if (record.max_args == special_form_arguments) {
        // The form may change itself while it runs. Then only the stack protects LIST from the collector.
        *value_stack_take(1) = list;
        return record.function.f1(list);
    }
    Lisp_Object* args = eval_arguments(list, count);
    call.args = args;
    call.nargs = count;
    if (record.max_args == any_arguments)
        return record.function.any(count, args);
    pad_arguments(count, record.max_args);
    return subr_call_fixed(record, args);
}

static Lisp_Object run_lambda_unevaluated(Lisp_Object function, int count, Lisp_Object list,
                                          backtrace_record& call)
{
    // Evaluating an argument may redefine the function. Then only the stack protects FUNCTION from the collector.
    *value_stack_take(1) = function;
    Lisp_Object* args = eval_arguments(list, count);
    call.args = args;
    call.nargs = count;
    return run_lambda_with_args(function, count, args);
}

// For a lambda expression, a macro or an autoload as FUNCTION.
static Lisp_Object eval_list_function(Lisp_Object function, Lisp_Object* form, int count,
                                      backtrace_record& call);

static Lisp_Object eval_call(Lisp_Object* form, int count, backtrace_record& call)
{
    Lisp_Object function = car_of(*form), list = cdr_of(*form);
    if (is_symbol(function)) {
        function = as_symbol(function).function;
        if (is_symbol(function) || function == unbound_marker)
            function = follow_function_indirection(car_of(*form), true);
    }
    if (is<subr>(function)) {
        const subr& record = *as<subr>(function);
        return accepts(record, count) ? eval_subr_form(record, list, count, call)
                                      : wrong_argument_count(function, count);
    }
    if (is<compiled_function>(function))
        return run_lambda_unevaluated(function, count, list, call);
    return eval_list_function(function, form, count, call);
}

static Lisp_Object eval_list_function(Lisp_Object function, Lisp_Object* form, int count,
                                      backtrace_record& call)
{
    if (is_cons(function)) {
        Lisp_Object kind = car_of(function);
        if (kind == symbols.lambda)
            return run_lambda_unevaluated(function, count, cdr_of(*form), call);
        if (kind == symbols.macro)
            return eval(apply_to_list(cdr_of(function), cdr_of(*form)));
        if (kind == symbols.autoload) {
            load_autoload_definition(function, car_of(*form));
            return eval_call(form, count, call);
        }
    }
    return invalid_function(function);
}

// (eval FORM)
// Evaluate FORM and return its value.
Lisp_Object eval(Lisp_Object form)
{
    if (__builtin_expect(queued_warnings != nil, 0)) {
        gc_protect guard(form);
        show_queued_warnings();
    }
    if (!is_cons(form)) {
        if (!is_symbol(form))
            return form;
        Lisp_Object value = as_symbol(form).value;
        return is_symbol_value_record(value) ? symbol_value(form) : value;
    }
    quit_check_and_collect_if_due(form);
    check_native_stack();
    if (__builtin_expect(++eval_depth > max_lisp_eval_depth, 0))
        eval_depth_exceeded();

    // The record points into the form, so the value stack must protect the form from the collector.
    Lisp_Object* place = value_stack_take(1);
    *place = form;
    int count = count_arguments(cdr_of(form));
    backtrace_record record;
    record.function = &car_of(form);
    record.args = &cdr_of(form);
    record.nargs = -1;
    enter_call(record);
    if (__builtin_expect(debug_on_next_call, 0))
        debug_call(record, t);
    // Keep the arguments on the value stack until leave_call returns: it may call the debugger, which needs them.
    Lisp_Object value = leave_call(record, eval_call(place, count, record));
    value_stack_top = place;
    return value;
}

// ---- funcall and apply

static Lisp_Object call_subr(Lisp_Object function, int count, Lisp_Object* args)
{
    const subr& record = *as<subr>(function);
    if (record.max_args == special_form_arguments)
        return invalid_function(function);
    if (!accepts(record, count))
        return wrong_argument_count(function, count);
    if (record.max_args == any_arguments)
        return record.function.any(count, args);
    if (count == record.max_args)
        return subr_call_fixed(record, args);
    Lisp_Object* padded = value_stack_take(record.max_args);
    for (int i = 0; i < count; ++i)
        padded[i] = args[i];
    Lisp_Object value = subr_call_fixed(record, padded);
    value_stack_top = padded;
    return value;
}

static Lisp_Object call_function(int count, Lisp_Object* args)
{
    for (;;) {
        Lisp_Object function = args[0];
        if (is_symbol(function)) {
            function = as_symbol(function).function;
            if (is_symbol(function) || function == unbound_marker)
                function = follow_function_indirection(args[0], true);
        }
        if (is<subr>(function))
            return call_subr(function, count, args + 1);
        if (is<compiled_function>(function) ||
            (is_cons(function) && car_of(function) == symbols.lambda))
            return run_lambda_with_args(function, count, args + 1);
        if (!is_cons(function) || car_of(function) != symbols.autoload)
            return invalid_function(function);
        load_autoload_definition(function, args[0]);
    }
}

Lisp_Object funcall_core(int nargs_total, Lisp_Object* args)
{
    quit_check_and_collect_if_due(nil);
    check_native_stack();
    if (__builtin_expect(++eval_depth > max_lisp_eval_depth, 0))
        eval_depth_exceeded();
    backtrace_record record;
    record.function = args;
    record.args = args + 1;
    record.nargs = nargs_total - 1;
    enter_call(record);
    if (__builtin_expect(debug_on_next_call, 0))
        debug_call(record, symbols.lambda);
    return leave_call(record, call_function(nargs_total - 1, args));
}

// (funcall FUNCTION &rest ARGUMENTS)
// Call FUNCTION with the arguments and return its value.
static Lisp_Object funcall(int count, Lisp_Object* args)
{
    return funcall_core(count, args);
}

// (apply FUNCTION &rest ARGUMENTS)
// Call FUNCTION with the arguments; the last one is a list of further arguments.
Lisp_Object apply(int nargs, Lisp_Object* args)
{
    Lisp_Object last = args[nargs - 1];
    check_list(last);
    int spread = unbox_int(length(last));
    if (spread == 0)
        return funcall_core(nargs - 1, args);
    if (spread == 1) {
        args[nargs - 1] = car(last);
        return funcall_core(nargs, args);
    }
    Lisp_Object* all = value_stack_take(nargs - 1 + spread);
    for (int i = 0; i < nargs - 1; ++i)
        all[i] = args[i];
    for (int i = nargs - 1; i < nargs - 1 + spread; ++i, last = cdr(last))
        // car() checks LAST again: a debugger may have continued after an error in `length'.
        all[i] = car(last);
    Lisp_Object value = funcall_core(nargs - 1 + spread, all);
    value_stack_top = all;
    return value;
}

// ---- Interpreted and compiled functions

static Lisp_Object run_body(Lisp_Object function)
{
    if (is_cons(function))
        return progn(cdr(cdr_of(function)));
    const compiled_function& record = *as<compiled_function>(function);
    if (is_cons(record.instructions))
        fetch_bytecode(function);
    return byte_code(record.instructions, record.constants, box_int(record.stack_depth));
}

// Binds the remaining PARAMETERS to the arguments from I on. Returns false if their number is wrong.
static bool bind_parameters(Lisp_Object function, Lisp_Object parameters, int i, int count,
                            Lisp_Object* args)
{
    bool optional = false, rest = false;
    for (; is_cons(parameters); parameters = cdr_of(parameters)) {
        quit_check();
        Lisp_Object symbol = car_of(parameters);
        if (!is_symbol(symbol))
            signal_condition_noreturn(errors.invalid_function, list_of_one(function));
        if (symbol == symbols.and_rest) {
            rest = true;
        } else if (symbol == symbols.and_optional) {
            optional = true;
        } else if (rest) {
            bind_dynamically(symbol, list(count - i, args + i));
            i = count;
        } else if (i < count) {
            bind_dynamically(symbol, args[i++]);
        } else if (optional) {
            bind_dynamically(symbol, nil);
        } else {
            return false;
        }
    }
    return i == count;
}

Lisp_Object run_lambda_with_args(Lisp_Object function, int count, Lisp_Object* args)
{
    int depth = binding_depth();
    Lisp_Object parameters =
        is_cons(function) ? car(cdr_of(function)) : as<compiled_function>(function)->arglist;
    int i = 0;
    for (; i < count && is_cons(parameters); parameters = cdr_of(parameters)) {
        Lisp_Object symbol = car_of(parameters);
        if (!is_symbol(symbol) || symbol == symbols.and_optional || symbol == symbols.and_rest)
            break;
        bind_dynamically(symbol, args[i++]);
    }
    if ((i < count || is_cons(parameters)) &&
        !bind_parameters(function, parameters, i, count, args))
        return unwind_to_depth(depth, wrong_argument_count(function, count));
    return unwind_to_depth(depth, run_body(function));
}

// ---- Autoloading

// Restores the functions and the value of `features' that a failed load has replaced. The entries of
// autoload_undo_list are (SYMBOL . OLD-DEFINITION) and (OLD-FEATURES).
static Lisp_Object restore_autoload_undo(Lisp_Object saved)
{
    Lisp_Object entries = autoload_undo_list;
    gc_protect guard(entries);
    autoload_undo_list = saved;
    for (; is_cons(entries); entries = cdr_of(entries)) {
        Lisp_Object entry = car_of(entries);
        // An entry with one element is (OLD-FEATURES), or (SYMBOL) if the old definition was nil.
        if (cdr_of(entry) == nil && is_list(car_of(entry)))
            set(symbols.features, car_of(entry));
        else
            fset(car_of(entry), cdr_of(entry));
    }
    return nil;
}

void begin_undoable_load()
{
    push_unwind_handler(restore_autoload_undo, autoload_undo_list);
    autoload_undo_list = t;
}

static void keep_replaced_autoloads()
{
    for (Lisp_Object tail = autoload_undo_list; is_cons(tail); tail = cdr_of(tail)) {
        Lisp_Object entry = car_of(tail);
        if (is_cons(cdr_of(entry)) && is_symbol(car_of(entry)))
            put(car_of(entry), symbols.autoload, cdr_of(cdr_of(entry)));
    }
}

void load_autoload_definition(Lisp_Object form, Lisp_Object symbol)
{
    check_symbol(symbol);
    gc_protect guard(form, symbol);
    int depth = binding_depth();
    begin_undoable_load();
    call_lisp(symbols.load, car(cdr_of(form)), nil, box_bool(noninteractive), nil);
    keep_replaced_autoloads();
    autoload_undo_list = t;
    unwind_to_depth(depth);

    Lisp_Object definition = follow_function_indirection(symbol, false);
    if (definition == unbound_marker ||
        (is_cons(definition) && car_of(definition) == symbols.autoload))
        signal_error_formatted("Autoloading failed to define function %s",
                               symbol_name_of(symbol).data);
}

// (autoload FUNCTION FILE &optional DOCSTRING INTERACTIVE TYPE)
// Define FUNCTION to be loaded from FILE when it is first called.
// Do nothing if FUNCTION already has a definition other than an autoload.
// INTERACTIVE is non-nil for a command. TYPE is `macro' or t for a macro.
static Lisp_Object autoload(Lisp_Object function, Lisp_Object file, Lisp_Object docstring,
                            Lisp_Object interactive, Lisp_Object type)
{
    check_symbol(function);
    check_string(file);
    Lisp_Object old = as_symbol(function).function;
    if (old != unbound_marker && !(is_cons(old) && car_of(old) == symbols.autoload))
        return nil;
    if (purify_flag)
        file = make_pointer(as_symbol(intern(file, nil)).name, lisp_tag::string);
    return fset(function,
                purecopy(cons(symbols.autoload, list_of_four(file, docstring, interactive, type))));
}

// ---- The number of arguments of a function

static Lisp_Object parameter_list(Lisp_Object function)
{
    if (is<compiled_function>(function))
        return as<compiled_function>(function)->arglist;
    if (is_cons(function) && car_of(function) == symbols.lambda)
        return car(cdr_of(function));
    signal_condition_noreturn(errors.invalid_function, list_of_one(function));
}

// Follows symbols, macros and autoloads.
static Lisp_Object function_with_arguments(Lisp_Object object)
{
    for (;;) {
        Lisp_Object function = follow_function_indirection(object, true);
        if (is_cons(function) && car_of(function) == symbols.macro)
            object = cdr_of(function);
        else if (is_cons(function) && car_of(function) == symbols.autoload)
            load_autoload_definition(function, object);
        else
            return function;
    }
}

// (function-min-args FUNCTION)
// Return the minimum number of arguments of FUNCTION.
static Lisp_Object function_min_args(Lisp_Object object)
{
    Lisp_Object function = function_with_arguments(object);
    if (is<subr>(function))
        return subr_min_args(function);
    int count = 0;
    for (Lisp_Object tail = parameter_list(function); is_cons(tail); tail = cdr_of(tail)) {
        quit_check();
        if (car_of(tail) == symbols.and_optional || car_of(tail) == symbols.and_rest)
            break;
        ++count;
    }
    return box_int(count);
}

// (function-max-args FUNCTION)
// Return the maximum number of arguments of FUNCTION, or nil if there is no limit.
static Lisp_Object function_max_args(Lisp_Object object)
{
    Lisp_Object function = function_with_arguments(object);
    if (is<subr>(function))
        return subr_max_args(function);
    int count = 0;
    for (Lisp_Object tail = parameter_list(function); is_cons(tail); tail = cdr_of(tail)) {
        quit_check();
        if (car_of(tail) == symbols.and_rest)
            return nil;
        if (car_of(tail) != symbols.and_optional)
            ++count;
    }
    return box_int(count);
}

// ---- The record type of primitives

static void print_subr(Lisp_Object x, Lisp_Object target, bool)
{
    const subr& record = *as<subr>(x);
    if (print_readably)
        signal_error_formatted("printing unreadable object #<subr %s>", record.name);
    print_c_text(record.max_args == special_form_arguments ? "#<special-form " : "#<subr ", target);
    print_c_text(record.name, target);
    print_c_text(record.prompt ? " (interactive)>" : ">", target);
}

constinit record_type_pair subr::type{{.type_name = "subr",
                                       .mark_method = never_marked_sentinel,
                                       .print_method = print_subr,
                                       .fixed_size = sizeof(subr)}};

constinit primitive eval_primitives[] = {
    {"eval", eval},
    {"funcall", funcall, required(1)},
    {"apply", apply, required(2)},
    {"function-min-args", function_min_args},
    {"function-max-args", function_max_args},
    {"autoload", autoload, required(2)},
};

constinit forwarded_variable eval_variables[] = {
    // *The maximum depth of nested calls of `eval' and `funcall'.
    {"max-lisp-eval-depth", max_lisp_eval_depth},
    // *The maximum number of active variable bindings and `unwind-protect' forms.
    {"max-specpdl-size", max_specpdl_size},
    // Non-nil means enter the debugger before the next call of `eval' or `funcall'.
    {"debug-on-next-call", debug_on_next_call},
    // Non-nil requests a quit, which happens as soon as `inhibit-quit' allows it.
    // The value `critical' quits even if `inhibit-quit' is non-nil, and enters the debugger.
    {"quit-flag", quit_flag},
    // Non-nil delays quits.
    {"inhibit-quit", inhibit_quit},
};

void register_symbols_eval()
{
    define_symbol_globals(symbols);
    define_primitives(eval_primitives);
    define_special_forms();
    define_signal_primitives();
    define_call_primitives();
    define_backtrace_primitives();
}

void register_variables_eval()
{
    setup_binding_stack();
    max_specpdl_size = 3000;
    max_lisp_eval_depth = 500;
    inhibit_quit = autoload_undo_list = nil;
    define_forwarded_variables(eval_variables);
    register_static_root(&active_handlers);
    register_static_root(&autoload_undo_list);
    define_debugger_variables();
    define_suspension_variables();
    define_call_variables();
    eval_reset_state();
}
