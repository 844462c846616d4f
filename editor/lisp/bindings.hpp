// The binding stack records what to undo at the end of a dynamic extent, after a normal return or a throw.
// Use it like this:
//
//     int depth = binding_depth();
//     bind_dynamically(symbol, value);
//     push_unwind_handler(restore_something, something);
//     ...
//     return unwind_to_depth(depth, result);
//
// A throw runs the handlers first, and the C++ destructors only afterwards. Handlers may run Lisp code. So use a
// handler, not a destructor, to restore anything that Lisp can see.
#pragma once

#include "core/variables.hpp"

using unwind_function = Lisp_Object (*)(Lisp_Object argument); // the result is ignored

struct binding_stack_entry {
    Lisp_Object symbol; // the variable, or nil if the entry is only a handler
    Lisp_Object saved;  // the old value, or the handler's argument
    unwind_function function;
};

extern binding_stack_entry* binding_stack;
extern int binding_stack_depth;
extern int max_specpdl_size;

extern int binding_stack_size;

inline int binding_depth()
{
    return binding_stack_depth;
}
void bind_with_care(Lisp_Object symbol, Lisp_Object value);
inline void bind_dynamically(Lisp_Object symbol, Lisp_Object value)
{
    if (__builtin_expect(!has_own_value_cell(symbol) || symbol == nil || symbol == t ||
                             binding_stack_depth == binding_stack_size,
                         0)) {
        bind_with_care(symbol, value);
        return;
    }
    binding_stack[binding_stack_depth++] = {symbol, as_symbol(symbol).value, nullptr};
    as_symbol(symbol).value = value;
}
void push_unwind_handler(unwind_function function, Lisp_Object argument);
Lisp_Object unwind_to_depth(int depth, Lisp_Object value = nil);
Lisp_Object value_outside_bindings(Lisp_Object symbol);
// If SYMBOL was void before its current bindings, it will have VALUE when they end.
void set_void_value_outside_bindings(Lisp_Object symbol, Lisp_Object value);
void eval_reset_state();
