// Decides whether an error or a quit shows a stack trace or enters the debugger.
#pragma once

#include "core/object.hpp"

extern Lisp_Object debug_on_error, debug_on_signal;
extern bool debug_next_quit; // the next quit enters the debugger, even if `debug-on-quit' is nil
extern bool debugger_active;

// A signalled condition, and what has been done about it so far.
struct signal_record {
    Lisp_Object conditions, symbol, data;
    bool stack_trace_shown = false, debugger_entered = false;
};

// Shows a stack trace or enters the debugger, if the user's variables ask for it. Returns the debugger's value,
// or the unbound marker if there is none. HANDLERS are active during the call. With ONLY_SIGNAL_VARIABLES,
// `debug-on-error' and `stack-trace-on-error' don't count.
Lisp_Object debugger_decision_for_condition(signal_record& record, Lisp_Object handlers,
                                            bool only_signal_variables);
Lisp_Object enter_debugger(Lisp_Object arguments);
void keep_debugger_out(); // until the binding stack is unwound

Lisp_Object backtrace(Lisp_Object stream, Lisp_Object detailed);

void define_debugger_variables();
void define_backtrace_primitives();
