// How native code signals errors to Lisp.
//
// Functions named `continuable' return the value with which a debugger continues. Functions named
// `per_behavior' signal the error, queue a warning or do nothing, as an errb_mode says.
#pragma once

#include "core/define.hpp"
#include "core/format_arguments.hpp"

// What a checking function does about invalid data.
enum class errb_mode { signal, quiet, warn };
using error_disposition = errb_mode;

// ---- Common error symbols

extern constinit struct error_symbols {
    symbol_global error{"error"}, quit{"quit"}, wrong_type_argument{"wrong-type-argument"},
        args_out_of_range{"args-out-of-range"}, void_function{"void-function"},
        cyclic_function_indirection{"cyclic-function-indirection"}, void_variable{"void-variable"},
        cyclic_variable_indirection{"cyclic-variable-indirection"},
        setting_constant{"setting-constant"}, invalid_read_syntax{"invalid-read-syntax"},
        malformed_list{"malformed-list"}, malformed_property_list{"malformed-property-list"},
        circular_list{"circular-list"}, circular_property_list{"circular-property-list"},
        invalid_function{"invalid-function"},
        wrong_number_of_arguments{"wrong-number-of-arguments"}, no_catch{"no-catch"},
        beginning_of_buffer{"beginning-of-buffer"}, end_of_buffer{"end-of-buffer"},
        buffer_read_only{"buffer-read-only"}, io_error{"io-error"}, end_of_file{"end-of-file"},
        arith_error{"arith-error"}, range_error{"range-error"}, domain_error{"domain-error"},
        singularity_error{"singularity-error"}, overflow_error{"overflow-error"},
        underflow_error{"underflow-error"}, error_conditions{"error-conditions"},
        error_message{"error-message"};
} errors;

// Predicates for wrong-type errors.
extern constinit struct predicate_symbols {
    symbol_global listp{"listp"}, consp{"consp"}, subrp{"subrp"}, symbolp{"symbolp"},
        keywordp{"keywordp"}, integerp{"integerp"}, characterp{"characterp"}, natnump{"natnump"},
        stringp{"stringp"}, arrayp{"arrayp"}, sequencep{"sequencep"}, bufferp{"bufferp"},
        bitp{"bitp"}, bit_vector_p{"bit-vector-p"}, vectorp{"vectorp"},
        compiled_function_p{"compiled-function-p"}, char_or_string_p{"char-or-string-p"},
        markerp{"markerp"}, integer_or_marker_p{"integer-or-marker-p"}, floatp{"floatp"},
        numberp{"numberp"}, number_or_marker_p{"number-or-marker-p"}, weak_list_p{"weak-list-p"};
} predicates;

// ---- Values of the wrong type or out of range

[[noreturn]] void signal_wrong_type(Lisp_Object predicate, Lisp_Object value);
// Signals an error until a debugger returns a value that satisfies PREDICATE. Returns that value.
Lisp_Object signal_wrong_type_continuable(Lisp_Object predicate, Lisp_Object value);
// Signals an error and returns the debugger's value. PREDICATE is not called: the caller must test the value.
Lisp_Object signal_wrong_type_for_test(Lisp_Object predicate, Lisp_Object value);
[[noreturn]] void signal_args_out_of_range(Lisp_Object object, Lisp_Object index);
[[noreturn]] void signal_args_out_of_range_3(Lisp_Object object, Lisp_Object start,
                                             Lisp_Object end);
void check_int_in_range(int value, int minimum, int maximum);
[[noreturn]] void signal_read_only_object();

inline void check_integer(Lisp_Object x)
{
    if (!is_integer(x))
        signal_wrong_type(predicates.integerp, x);
}
inline void check_natnum(Lisp_Object x)
{
    if (!is_integer(x) || unbox_int(x) < 0)
        signal_wrong_type(predicates.natnump, x);
}
inline void check_string(Lisp_Object x)
{
    if (!is_string(x))
        signal_wrong_type(predicates.stringp, x);
}
inline void check_symbol(Lisp_Object x)
{
    if (!is_symbol(x))
        signal_wrong_type(predicates.symbolp, x);
}
inline void check_list(Lisp_Object x)
{
    if (!is_list(x))
        signal_wrong_type(predicates.listp, x);
}
inline void check_cons(Lisp_Object x)
{
    if (!is_cons(x))
        signal_wrong_type(predicates.consp, x);
}
inline void check_vector(Lisp_Object x)
{
    if (!is_vector(x))
        signal_wrong_type(predicates.vectorp, x);
}

// ---- Conditions

[[noreturn]] void signal_condition_noreturn(Lisp_Object error_symbol, Lisp_Object data);
void signal_condition_per_behavior(Lisp_Object error_symbol, Lisp_Object data,
                                   Lisp_Object warning_class, errb_mode behaviour);
Lisp_Object signal_condition_continuable_per_behavior(Lisp_Object error_symbol, Lisp_Object data,
                                                      Lisp_Object warning_class,
                                                      errb_mode behaviour);

// These signal the condition `error' with the data (MESSAGE OBJECT...).
[[noreturn]] void signal_error_with_object(const char* message, Lisp_Object object);
void signal_error_with_object_per_behavior(const char* message, Lisp_Object object,
                                           Lisp_Object warning_class, errb_mode behaviour);
Lisp_Object signal_error_with_object_continuable(const char* message, Lisp_Object object);
Lisp_Object signal_error_with_object_continuable_per_behavior(const char* message,
                                                              Lisp_Object object,
                                                              Lisp_Object warning_class,
                                                              errb_mode behaviour);
[[noreturn]] void signal_error_with_two_objects(const char* message, Lisp_Object first,
                                                Lisp_Object second);
void signal_error_with_two_objects_per_behavior(const char* message, Lisp_Object first,
                                                Lisp_Object second, Lisp_Object warning_class,
                                                errb_mode behaviour);
Lisp_Object signal_error_with_two_objects_continuable(const char* message, Lisp_Object first,
                                                      Lisp_Object second);
Lisp_Object signal_error_with_two_objects_continuable_per_behavior(const char* message,
                                                                   Lisp_Object first,
                                                                   Lisp_Object second,
                                                                   Lisp_Object warning_class,
                                                                   errb_mode behaviour);

// These signal the condition `error' with a formatted message:
// signal_error_formatted("no such row: %d", row). The _va functions take packed arguments.
[[noreturn]] void signal_error_formatted_va(const char* format, format_arguments arguments);
void signal_error_formatted_per_behavior_va(Lisp_Object warning_class, errb_mode behaviour,
                                            const char* format, format_arguments arguments);
Lisp_Object signal_error_formatted_continuable_va(const char* format, format_arguments arguments);
[[noreturn]] void signal_error_formatted_with_object_va(Lisp_Object object, const char* format,
                                                        format_arguments arguments);

template <class... T> [[noreturn]] void signal_error_formatted(const char* format, const T&... args)
{
    signal_error_formatted_va(format, packed_arguments(args...));
}
template <class... T>
void signal_error_formatted_per_behavior(Lisp_Object warning_class, errb_mode behaviour,
                                         const char* format, const T&... args)
{
    signal_error_formatted_per_behavior_va(warning_class, behaviour, format,
                                           packed_arguments(args...));
}
template <class... T>
Lisp_Object signal_error_formatted_continuable(const char* format, const T&... args)
{
    return signal_error_formatted_continuable_va(format, packed_arguments(args...));
}
template <class... T>
[[noreturn]] void signal_error_formatted_with_object(Lisp_Object object, const char* format,
                                                     const T&... args)
{
    signal_error_formatted_with_object_va(object, format, packed_arguments(args...));
}

// ---- Internal consistency

[[noreturn]] void assertion_failure(const char* file, int line, const char* text);

// Active in every build: a program with a corrupt heap must not write files.
#define lisp_assert(condition)                                                                     \
    (__builtin_expect(!(condition), 0) ? assertion_failure(__FILE__, __LINE__, #condition) : void())
