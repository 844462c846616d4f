// The special forms, whose arguments are not evaluated; also `user-variable-p' and `macroexpand-internal'.

#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/pure_space.hpp"
#include "core/quit.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/value_stack.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/loader.hpp"
#include "lisp/start_up_steps.hpp"

static constinit struct {
    symbol_global lambda{"lambda"}, macro{"macro"}, autoload{"autoload"}, setq{"setq"},
        variable_documentation{"variable-documentation"};
} symbols;

// (quote OBJECT)
// Return OBJECT, unevaluated.
static Lisp_Object quote(Lisp_Object args)
{
    return car(args);
}

// (function OBJECT)
// Like `quote', but the compiler compiles a lambda form in it.
static Lisp_Object function(Lisp_Object args)
{
    return car(args);
}

// (progn &rest FORMS)
// Evaluate the forms in order.
// Return the value of the last one.
Lisp_Object progn(Lisp_Object forms)
{
    gc_protect guard(forms); // Lisp code may remove the remaining ones from the list
    Lisp_Object value = nil;
    while (is_cons(forms)) {
        Lisp_Object form = car_of(forms);
        forms = cdr_of(forms);
        value = eval(form);
    }
    return value;
}

// Evaluates all forms, and returns the value of the one at INDEX.
static Lisp_Object progn_keeping(Lisp_Object forms, int index)
{
    Lisp_Object value = nil;
    gc_protect guard(forms, value);
    for (int i = 0; is_cons(forms); ++i) {
        Lisp_Object form = car_of(forms);
        forms = cdr_of(forms);
        Lisp_Object result = eval(form);
        if (i == index)
            value = result;
    }
    return value;
}

// (prog1 FIRST &rest BODY)
// Evaluate the forms in order.
// Return the value of FIRST.
static Lisp_Object prog1(Lisp_Object args)
{
    return progn_keeping(args, 0);
}

// (prog2 FIRST SECOND &rest BODY)
// Evaluate the forms in order.
// Return the value of SECOND.
static Lisp_Object prog2(Lisp_Object args)
{
    return progn_keeping(args, 1);
}

// (and &rest FORMS)
// Evaluate the forms until one returns nil.
// Return the last value; t if there are no forms.
static Lisp_Object and_form(Lisp_Object args)
{
    gc_protect guard(args);
    Lisp_Object value = t;
    while (is_cons(args) && value != nil) {
        Lisp_Object form = car_of(args);
        args = cdr_of(args);
        value = eval(form);
    }
    return value;
}

// (or &rest FORMS)
// Evaluate the forms until one returns a non-nil value.
// Return the last value.
static Lisp_Object or_form(Lisp_Object args)
{
    gc_protect guard(args);
    Lisp_Object value = nil;
    while (is_cons(args) && value == nil) {
        Lisp_Object form = car_of(args);
        args = cdr_of(args);
        value = eval(form);
    }
    return value;
}

// (if COND THEN &rest ELSE)
// If COND is non-nil, return the value of THEN, else that of the last form of ELSE.
static Lisp_Object if_form(Lisp_Object args)
{
    Lisp_Object test = eval(car(args));
    Lisp_Object branches = cdr(args);
    return test != nil ? eval(car(branches)) : progn(cdr(branches));
}

// (cond &rest CLAUSES)
// Evaluate the first element of each clause until one is non-nil.
// Then evaluate the rest of that clause. Return the last value.
static Lisp_Object cond(Lisp_Object args)
{
    Lisp_Object clause = nil;
    gc_protect guard(args, clause);
    for (; is_cons(args); args = cdr_of(args)) {
        clause = car_of(args);
        Lisp_Object value = eval(car(clause)), body = cdr(clause);
        if (value != nil)
            return body == nil ? value : progn(body);
    }
    return nil;
}

// (while TEST &rest BODY)
// Evaluate BODY as long as TEST returns non-nil.
// Return nil.
static Lisp_Object while_form(Lisp_Object args)
{
    while (eval(car(args)) != nil) {
        quit_check();
        progn(cdr(args));
    }
    return nil;
}

// (setq SYMBOL VALUE ...)
// Set each SYMBOL, which is not evaluated, to the value of VALUE.
// Return the last value.
static Lisp_Object setq(Lisp_Object args)
{
    int count = unbox_int(length(args));
    if (count % 2 != 0)
        return signal(errors.wrong_number_of_arguments, list_of_two(symbols.setq, box_int(count)));
    Lisp_Object symbol = nil, value = nil;
    gc_protect guard(args, symbol);
    while (is_cons(args)) {
        symbol = car_of(args);
        Lisp_Object form = cdr_of(args);
        args = cdr(form);
        value = eval(car(form));
        set(symbol, value);
    }
    return value;
}

// ---- Binding

// Returns the value for an element of a binding list: SYMBOL, (SYMBOL) or (SYMBOL FORM).
static Lisp_Object binding_value(Lisp_Object element)
{
    if (is_symbol(element))
        return nil;
    Lisp_Object rest = cdr(element);
    if (rest != nil && cdr(rest) != nil)
        signal_error_with_object("`let' bindings can have only one value-form", element);
    return eval(car(rest));
}

static Lisp_Object bound_symbol(Lisp_Object element)
{
    return is_symbol(element) ? element : car(element);
}

// (let* VARLIST &rest BODY)
// Bind variables one after another, then evaluate BODY.
// Return the last value. Each element of VARLIST is a symbol or (SYMBOL
// VALUEFORM).
static Lisp_Object let_star(Lisp_Object args)
{
    int depth = binding_depth();
    Lisp_Object rest = car(args), element = nil;
    gc_protect guard(rest, element);
    for (; rest != nil; rest = cdr(rest)) {
        quit_check();
        element = car(rest);
        Lisp_Object value = binding_value(element);
        bind_dynamically(bound_symbol(element), value);
    }
    return unwind_to_depth(depth, progn(cdr(args)));
}

// (let VARLIST &rest BODY)
// Compute all values, then bind the variables and evaluate BODY.
// Return the value of BODY's last form. Each element of VARLIST is a symbol or
// (SYMBOL VALUEFORM).
static Lisp_Object let(Lisp_Object args)
{
    int depth = binding_depth();
    Lisp_Object rest = car(args);
    gc_protect guard(rest);
    int count = unbox_int(length(rest));
    Lisp_Object* elements = value_stack_take(count);
    Lisp_Object* values = value_stack_take(count);
    int evaluated = 0; // less than `count` if Lisp code shortens the list meanwhile
    for (; evaluated < count && rest != nil; ++evaluated, rest = cdr(rest)) {
        quit_check();
        elements[evaluated] = car(rest);
        values[evaluated] = binding_value(elements[evaluated]);
    }
    for (int i = 0; i < evaluated; ++i)
        bind_dynamically(bound_symbol(elements[i]), values[i]);
    value_stack_top = elements;
    return unwind_to_depth(depth, progn(cdr(args)));
}

// ---- Definitions

static Lisp_Object note_definition(Lisp_Object name)
{
    if (initialized)
        current_load_list = cons(name, current_load_list);
    return name;
}

static Lisp_Object define_function(Lisp_Object name, Lisp_Object definition)
{
    gc_protect guard(name);
    fset(name, purecopy(definition));
    return note_definition(name);
}

// (defun NAME ARGLIST &rest BODY)
// Define NAME as a function.
// Return NAME.
static Lisp_Object defun(Lisp_Object args)
{
    return define_function(car(args), cons(symbols.lambda, cdr(args)));
}

// (defmacro NAME ARGLIST &rest BODY)
// Define NAME as a macro: a call is replaced with the result of BODY.
// Return NAME.
static Lisp_Object defmacro(Lisp_Object args)
{
    return define_function(car(args), cons(symbols.macro, cons(symbols.lambda, cdr(args))));
}

static Lisp_Object define_variable(Lisp_Object args, bool always)
{
    Lisp_Object symbol = car(args), rest = cdr(args);
    gc_protect guard(symbol, rest);
    if (rest != nil) {
        if (cdr(rest) != nil && cdr(cdr(rest)) != nil)
            signal_error_formatted("too many arguments");
        // If the variable was void when a `let' bound it, also set the value that it will have after the `let'.
        bool void_now = symbol_default_value(symbol) == unbound_marker;
        if (always || void_now || value_outside_bindings(symbol) == unbound_marker) {
            Lisp_Object value = eval(car(rest));
            set_void_value_outside_bindings(symbol, value);
            if (always || void_now)
                set_default(symbol, value);
        }
        Lisp_Object documentation = car(cdr(rest));
        if (documentation != nil)
            put_with_purecopy(symbol, symbols.variable_documentation, documentation);
    }
    return note_definition(symbol);
}

// (defvar SYMBOL &optional INITVALUE DOCSTRING)
// Define SYMBOL as a variable.
// If its value is void, set it to the value of INITVALUE. Return SYMBOL.
static Lisp_Object defvar(Lisp_Object args)
{
    return define_variable(args, false);
}

// (defconst SYMBOL INITVALUE &optional DOCSTRING)
// Define SYMBOL as a variable that programs should not change, and set it to the value of INITVALUE.
// Return SYMBOL.
static Lisp_Object defconst(Lisp_Object args)
{
    return define_variable(args, true);
}

// (user-variable-p VARIABLE)
// Return t if VARIABLE is intended for users to set: its documentation begins with `*'.
static Lisp_Object user_variable_p(Lisp_Object variable)
{
    Lisp_Object doc = get(variable, symbols.variable_documentation, nil);
    bool negative = is_integer(doc) && unbox_int(doc) < 0;
    bool starred = is_string(doc) && as_string(doc).size > 0 && as_string(doc).data[0] == '*';
    bool in_file = is_cons(doc) && is_string(car_of(doc)) && is_integer(cdr_of(doc)) &&
                   unbox_int(cdr_of(doc)) < 0;
    return box_bool(negative || starred || in_file);
}

// ---- Exits

// (catch TAG &rest BODY)
// Evaluate BODY.
// Return the last value, or VALUE if (throw TAG VALUE) is called meanwhile.
static Lisp_Object catch_form(Lisp_Object args)
{
    Lisp_Object tag = eval(car(args));
    return call_under_catch(tag, [&] { return progn(cdr(args)); });
}

Lisp_Object run_clean_up_forms(Lisp_Object forms)
{
    return native_stack_is_used_up() ? nil : progn(forms);
}

// (unwind-protect BODYFORM &rest UNWINDFORMS)
// Evaluate BODYFORM, and then UNWINDFORMS, even if BODYFORM is left by an error or a throw.
// Return the value of BODYFORM.
static Lisp_Object unwind_protect(Lisp_Object args)
{
    int depth = binding_depth();
    push_unwind_handler(run_clean_up_forms, cdr(args));
    return unwind_to_depth(depth, eval(car(args)));
}

// (condition-case VAR BODYFORM &rest HANDLERS)
// Evaluate BODYFORM; if it signals an error, evaluate the first of HANDLERS that names it.
// Each handler is (CONDITION-NAME BODY...); instead of the name, it can have a
// list of names or t. In the handler, VAR is bound to (ERROR-SYMBOL . DATA),
// unless VAR is nil.
static Lisp_Object condition_case(Lisp_Object args)
{
    Lisp_Object variable = car(args), rest = cdr(args);
    return condition_case_core(car(rest), variable, cdr(rest));
}

// ---- Macros

// Follows SYMBOL to its function definition, through other symbols. If ENVIRONMENT has an entry for one of them,
// stops there and sets ENTRY.
static Lisp_Object macro_definition(Lisp_Object* symbol, Lisp_Object environment,
                                    Lisp_Object* entry)
{
    Lisp_Object definition = *symbol, slow = definition;
    *entry = nil;
    for (int step = 1; is_symbol(definition); ++step) {
        quit_check();
        *symbol = definition;
        *entry = assq(*symbol, environment);
        if (*entry != nil)
            break;
        definition = as_symbol(*symbol).function;
        if (definition == unbound_marker)
            break;
        if (definition == slow)
            return unbound_marker; // the function definitions are circular
        if (step % 2 == 0)
            slow = as_symbol(slow).function;
    }
    return definition;
}

// (macroexpand-internal FORM &optional ENVIRONMENT)
// Expand FORM until it is not a macro call, and return it.
// ENVIRONMENT is an alist of (SYMBOL . EXPANDER); if EXPANDER is nil, SYMBOL is
// not treated as a macro.
static Lisp_Object macroexpand_internal(Lisp_Object form, Lisp_Object environment)
{
    gc_protect guard(form);
    while (is_cons(form)) {
        Lisp_Object symbol = car_of(form), entry;
        Lisp_Object definition = macro_definition(&symbol, environment, &entry), expander;
        if (entry != nil) {
            expander = cdr_of(entry);
            if (expander == nil)
                break;
        } else {
            if (!is_cons(definition))
                break;
            if (car_of(definition) == symbols.autoload) {
                Lisp_Object type = nth(box_int(4), definition);
                if (type != t && type != symbols.macro)
                    break;
                load_autoload_definition(definition, symbol);
                continue;
            }
            if (car_of(definition) != symbols.macro)
                break;
            expander = cdr_of(definition);
        }
        form = apply_to_list(expander, cdr_of(form));
    }
    return form;
}

constinit primitive special_forms[] = {
    {"quote", quote, special_form(1)},
    {"function", function, special_form(1)},
    {"progn", progn, special_form(0)},
    {"prog1", prog1, special_form(1)},
    {"prog2", prog2, special_form(2)},
    {"and", and_form, special_form(0)},
    {"or", or_form, special_form(0)},
    {"if", if_form, special_form(2)},
    {"cond", cond, special_form(0)},
    {"while", while_form, special_form(1)},
    {"setq", setq, special_form(0)},
    {"let", let, special_form(1)},
    {"let*", let_star, special_form(1)},
    {"defun", defun, special_form(2)},
    {"defmacro", defmacro, special_form(2)},
    {"defvar", defvar, special_form(1)},
    {"defconst", defconst, special_form(2)},
    {"catch", catch_form, special_form(1)},
    {"unwind-protect", unwind_protect, special_form(1)},
    {"condition-case", condition_case, special_form(2)},
    {"user-variable-p", user_variable_p},
    {"macroexpand-internal", macroexpand_internal, required(1)},
};

void define_special_forms()
{
    define_symbol_globals(symbols);
    define_primitives(special_forms);
}
