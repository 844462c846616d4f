// Decides when a condition shows a stack trace or enters the debugger.
#pragma once

#include "core/object.hpp"

extern Lisp_Object debug_on_error, debug_on_signal;
extern bool debug_next_quit; // even if `debug-on-quit' is nil
extern bool debugger_active;

// What happened so far for one signal.
struct signal_record {
    Lisp_Object conditions, symbol, data;
    bool stack_trace_shown = false, debugger_entered = false;
};

// Returns the debugger's value, or the unbound marker if it was not entered or a throw left it. HANDLERS are
// active during the call. ONLY_SIGNAL_VARIABLES means that the error will be handled.
Lisp_Object debugger_decision_for_condition(signal_record& record, Lisp_Object handlers,
                                            bool only_signal_variables);
Lisp_Object enter_debugger(Lisp_Object arguments);
void keep_debugger_out(); // until the binding stack is unwound

// (backtrace &optional STREAM DETAILED)
Lisp_Object backtrace(Lisp_Object stream, Lisp_Object detailed);

void define_debugger_variables();
void define_backtrace_primitives();
