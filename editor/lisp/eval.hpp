// Evaluation: forms, calls, and the records for backtraces.
#pragma once

#include "core/define.hpp"

// There is one for each active call of `eval' or `funcall', linked from the innermost to the outermost.
struct backtrace_record {
    backtrace_record* next;
    Lisp_Object* function;
    Lisp_Object* args; // the evaluated arguments; if nargs is -1, the place of the unevaluated list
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
Lisp_Object run_clean_up_forms(Lisp_Object forms); // of `unwind-protect'
// ARGS[0] is the function. The caller protects the array.
Lisp_Object funcall_core(int nargs_total, Lisp_Object* args);
Lisp_Object apply(int nargs, Lisp_Object* args);
Lisp_Object run_lambda_with_args(Lisp_Object function, int count, Lisp_Object* args);
Lisp_Object subr_call_fixed(const subr& record, Lisp_Object* args); // ARGS has max_args elements
void load_autoload_definition(Lisp_Object form, Lisp_Object function_symbol);
extern Lisp_Object autoload_undo_list; // what a failed load must restore; nil: recording is off
// Call this before loading a file. If loading fails, unwinding the binding stack restores redefined functions and
// `features'. After success, set autoload_undo_list to t to keep the changes.
void begin_undoable_load();

// Byte code (bytecode.cpp).
Lisp_Object byte_code(Lisp_Object instructions, Lisp_Object constants, Lisp_Object stack_depth);
Lisp_Object fetch_bytecode(Lisp_Object function);

// Signals `error' if the native stack is nearly used up. For recursive code, such as the evaluator and the reader.
void check_native_stack();
// Whether there is too little stack left even for clean-up forms.
bool native_stack_is_used_up();

extern uintptr_t native_stack_limit;
// Allows error handlers and clean-up forms to use more stack, until a throw has reached its `catch'.
void use_emergency_stack();
void begin_native_stack(size_t size); // call this near the base of a stack of SIZE bytes
