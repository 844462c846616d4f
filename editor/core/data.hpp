// Operations on conses, arrays, numbers and functions.
#pragma once

#include "core/errors.hpp"

// Signals an error, because X is not a list. If a debugger gives a list to use instead, returns that list.
Lisp_Object replacement_for_non_list(Lisp_Object x);
inline Lisp_Object checked_list(Lisp_Object x)
{
    return is_list(x) ? x : replacement_for_non_list(x);
}
Lisp_Object car_of_non_cons(Lisp_Object x); // nil for nil, else an error
Lisp_Object cdr_of_non_cons(Lisp_Object x);
inline Lisp_Object car(Lisp_Object x)
{
    return is_cons(x) ? car_of(x) : car_of_non_cons(x);
}
inline Lisp_Object cdr(Lisp_Object x)
{
    return is_cons(x) ? cdr_of(x) : cdr_of_non_cons(x);
}
Lisp_Object setcar(Lisp_Object cell, Lisp_Object value);
Lisp_Object setcdr(Lisp_Object cell, Lisp_Object value);
Lisp_Object aref(Lisp_Object array, Lisp_Object index);
Lisp_Object aset(Lisp_Object array, Lisp_Object index, Lisp_Object value);
Lisp_Object subr_min_args(Lisp_Object subr);
Lisp_Object subr_max_args(Lisp_Object subr);

// A 32-bit value as a cons of its upper and lower 16 bits.
Lisp_Object word_to_cons(uint32_t value);
uint32_t cons_to_word(Lisp_Object x);

Lisp_Object compiled_function_interactive_spec(const compiled_function* f);
Lisp_Object compiled_function_doc_string(const compiled_function* f);
Lisp_Object compiled_function_domain(const compiled_function* f);
void set_compiled_function_doc_string(compiled_function* f, Lisp_Object documentation);

// ---- Numbers (arithmetic.cpp)

enum class comparison { equal, not_equal, less, greater, less_or_equal, greater_or_equal };
bool arith_compare(Lisp_Object a, Lisp_Object b, comparison code);

enum class operation { add, subtract, multiply, divide, logand, logior, logxor, max, min };
Lisp_Object arith_accumulate(operation code, int count, Lisp_Object* arguments);

Lisp_Object remainder(Lisp_Object a, Lisp_Object b); // (% A B)
Lisp_Object plus_one(Lisp_Object number);
Lisp_Object minus_one(Lisp_Object number);
Lisp_Object number_to_string(Lisp_Object number);
Lisp_Object string_to_number(Lisp_Object string);
