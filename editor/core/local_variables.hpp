// Buffer-local variables, for variables.cpp.
#pragma once

#include "core/variables.hpp"

// The names of operations on variables. A variable's handler is called with the name of the operation.
extern constinit struct variable_operations {
    symbol_global symbol_value{"symbol-value"}, default_value{"default-value"},
        symbol_value_in_buffer{"symbol-value-in-buffer"},
        symbol_value_in_console{"symbol-value-in-console"}, set{"set"}, set_default{"set-default"},
        boundp{"boundp"}, globally_boundp{"globally-boundp"}, default_boundp{"default-boundp"},
        makunbound{"makunbound"}, local_variable_p{"local-variable-p"},
        make_variable_buffer_local{"make-variable-buffer-local"},
        make_local_variable{"make-local-variable"}, kill_local_variable{"kill-local-variable"},
        kill_console_local_variable{"kill-console-local-variable"};
} operations;

// Returns the variable's value in B. For a native variable, the result may be its forward record;
// read_forwarded_value() gets the value from that. BINDING is the variable's entry in B's local
// variables, or nil if there is none. With FIND_BINDING, the function ignores BINDING, and looks for
// the entry itself. With SWAP_IN, it also caches the value for B.
Lisp_Object read_buffer_local(Lisp_Object symbol, symbol_value_buffer_local& local, buffer* b,
                              bool swap_in, Lisp_Object binding, bool find_binding);
void set_buffer_local(Lisp_Object symbol, symbol_value_buffer_local& local, Lisp_Object value);
void set_buffer_local_default(Lisp_Object symbol, symbol_value_buffer_local& local,
                              Lisp_Object value);
// RECORD is a buffer or a console. Makes the variable have its default value there again. Does nothing if
// every buffer or console must have its own value.
void reset_slot(const slot_family& family, void* record, Lisp_Object symbol,
                const symbol_value_forward& forward);
void define_local_variable_primitives();
