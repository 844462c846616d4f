// When a condition shows a stack trace or enters the debugger.
#pragma once

#include "core/object.hpp"

extern Lisp_Object debug_on_error, debug_on_signal;
extern bool debug_next_quit; // whatever `debug-on-quit' says
extern bool debugger_active;

// What one signal has done so far.
struct signal_record {
    Lisp_Object conditions, symbol, data;
    bool stack_trace_shown = false, debugger_entered = false;
};

// The debugger's value, or the unbound marker when it was not entered or was left by a throw. HANDLERS
// are active meanwhile; with ONLY_SIGNAL_VARIABLES the error is going to be handled.
Lisp_Object debugger_decision_for_condition(signal_record& record, Lisp_Object handlers,
                                            bool only_signal_variables);
Lisp_Object enter_debugger(Lisp_Object arguments);
void keep_debugger_out(); // until the binding stack is unwound

// (backtrace &optional STREAM DETAILED)
Lisp_Object backtrace(Lisp_Object stream, Lisp_Object detailed);

void define_debugger_variables();
void define_backtrace_primitives();
