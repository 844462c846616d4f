// The standard error symbols, and signals for values of the wrong type or out of range.

#include "core/errors.hpp"

#include "core/allocate.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"

#include <iterator>

constinit error_symbols errors;
constinit predicate_symbols predicates;

void signal_wrong_type(Lisp_Object predicate, Lisp_Object value)
{
    signal_condition_noreturn(errors.wrong_type_argument, list_of_two(predicate, value));
}

Lisp_Object signal_wrong_type_for_test(Lisp_Object predicate, Lisp_Object value)
{
    return signal(errors.wrong_type_argument, list_of_two(predicate, value));
}

// Values that a debugger returned in place of wrong arguments. The primitives that use them do not protect
// them from the collector, so the last 16 are kept here. No primitive uses more at once.
static Lisp_Object replacements[16];

// (wrong-type-argument PREDICATE VALUE)
// Signal that VALUE does not satisfy PREDICATE, until a debugger returns a value that does.
// Return that value.
Lisp_Object signal_wrong_type_continuable(Lisp_Object predicate, Lisp_Object value)
{
    do
        value = signal_wrong_type_for_test(predicate, value);
    while (call_lisp_1(predicate, value) == nil);
    static unsigned count;
    return replacements[count++ % std::size(replacements)] = value;
}

void signal_args_out_of_range(Lisp_Object object, Lisp_Object index)
{
    signal_condition_noreturn(errors.args_out_of_range, list_of_two(object, index));
}

void signal_args_out_of_range_3(Lisp_Object object, Lisp_Object start, Lisp_Object end)
{
    signal_condition_noreturn(errors.args_out_of_range, list_of_three(object, start, end));
}

void check_int_in_range(int value, int minimum, int maximum)
{
    if (value < minimum || value > maximum)
        signal_args_out_of_range_3(box_int(value), box_int(minimum), box_int(maximum));
}

void signal_read_only_object()
{
    signal_error_formatted("Attempt to modify read-only object");
}

void define_standard_errors()
{
    for (Lisp_Object& value : replacements) {
        value = nil;
        register_static_root(&value);
    }
    define_symbol_global(&errors.error_conditions.symbol, errors.error_conditions.name);
    define_symbol_global(&errors.error_message.symbol, errors.error_message.name);

    // Parents come first, because each child copies the conditions of its parent.
    struct row {
        symbol_global& symbol;
        const char* message;
        const symbol_global* parent;
    };
    const symbol_global* const error = &errors.error;
    const row table[] = {
        {errors.error, "error", nullptr},
        {errors.quit, "Quit", nullptr},
        {errors.wrong_type_argument, "Wrong type argument", error},
        {errors.args_out_of_range, "Args out of range", error},
        {errors.void_function, "Symbol's function definition is void", error},
        {errors.cyclic_function_indirection,
         "Symbol's chain of function indirections contains a loop", error},
        {errors.void_variable, "Symbol's value as variable is void", error},
        {errors.cyclic_variable_indirection,
         "Symbol's chain of variable indirections contains a loop", error},
        {errors.setting_constant, "Attempt to set a constant symbol", error},
        {errors.invalid_read_syntax, "Invalid read syntax", error},
        {errors.malformed_list, "Malformed list", error},
        {errors.malformed_property_list, "Malformed property list", error},
        {errors.circular_list, "Circular list", error},
        {errors.circular_property_list, "Circular property list", error},
        {errors.invalid_function, "Invalid function", error},
        {errors.wrong_number_of_arguments, "Wrong number of arguments", error},
        {errors.no_catch, "No catch for tag", error},
        {errors.beginning_of_buffer, "Beginning of buffer", error},
        {errors.end_of_buffer, "End of buffer", error},
        {errors.buffer_read_only, "Buffer is read-only", error},
        {errors.io_error, "IO Error", error},
        {errors.end_of_file, "End of stream", &errors.io_error},
        {errors.arith_error, "Arithmetic error", error},
        {errors.range_error, "Arithmetic range error", &errors.arith_error},
        {errors.domain_error, "Arithmetic domain error", &errors.arith_error},
        {errors.singularity_error, "Arithmetic singularity error", &errors.domain_error},
        {errors.overflow_error, "Arithmetic overflow error", &errors.domain_error},
        {errors.underflow_error, "Arithmetic underflow error", &errors.domain_error},
    };
    for (const row& r : table)
        define_error_symbol(r.symbol, r.message, r.parent ? r.parent->symbol : nil);
}
