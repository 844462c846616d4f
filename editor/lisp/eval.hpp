// Evaluation: forms, calls, and the records that backtraces read.
#pragma once

#include "core/define.hpp"

// One for each active call of `eval' or `funcall', innermost first.
struct backtrace_record {
    backtrace_record* next;
    Lisp_Object* function;
    Lisp_Object* args; // the evaluated arguments, or, with nargs -1, the place of the whole list
    int nargs;
    int binding_depth;
    bool debug_on_exit;
};

extern backtrace_record* backtrace_chain;
extern int eval_depth;
extern int max_lisp_eval_depth;
extern bool debug_on_next_call;

Lisp_Object eval(Lisp_Object form);
Lisp_Object progn(Lisp_Object forms);
Lisp_Object run_clean_up_forms(Lisp_Object forms); // those of `unwind-protect'
// ARGS[0] is the function; the caller keeps the array alive.
Lisp_Object funcall_core(int nargs_total, Lisp_Object* args);
Lisp_Object apply(int nargs, Lisp_Object* args);
Lisp_Object run_lambda_with_args(Lisp_Object function, int count, Lisp_Object* args);
Lisp_Object subr_call_fixed(const subr& record, Lisp_Object* args); // all max_args of them
void load_autoload_definition(Lisp_Object form, Lisp_Object function_symbol);
extern Lisp_Object autoload_undo_list; // nil: no load is being tracked
// From here to the unwinding of the binding stack, what is defined can be undone; with autoload_undo_list
// set to t before that, it is not.
void begin_undoable_load();

// Byte code (bytecode.cpp).
Lisp_Object byte_code(Lisp_Object instructions, Lisp_Object constants, Lisp_Object stack_depth);
Lisp_Object fetch_bytecode(Lisp_Object function);

// Signals `error' when less than a safe rest of the native stack is left. For everything that
// recurses over user data: the evaluator, the reader, the printer.
void check_native_stack();
// Not even clean-up forms may run any more: each one that fails would need some more of the stack.
bool native_stack_is_used_up();

extern uintptr_t native_stack_limit;  // a catch remembers it
void use_emergency_stack();           // until the throw is over that needs it
void begin_native_stack(size_t size); // from here on another one is in use
