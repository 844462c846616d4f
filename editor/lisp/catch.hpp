// Catches, throws and conditions.
//
// A throw first runs the handlers on the binding stack. Only then does it throw the C++ exception lisp_exit, which
// runs the destructors. Code that catches every C++ exception must rethrow lisp_exit.
#pragma once

#include "core/collector.hpp"
#include "core/errors.hpp"
#include "lisp/bindings.hpp"
#include "lisp/eval.hpp"

struct catch_frame {
    Lisp_Object tag;
    Lisp_Object value;
    catch_frame* next;
    gc_protect_frame* protection;
    Lisp_Object* value_stack;
    backtrace_record* backtrace;
    uintptr_t native_stack_limit;
    int eval_depth;
    int binding_depth;

    explicit catch_frame(Lisp_Object tag); // becomes the innermost one
    ~catch_frame();
    catch_frame(const catch_frame&) = delete;
    catch_frame& operator=(const catch_frame&) = delete;
};

struct lisp_exit {
    const catch_frame* target;
};

extern catch_frame* catch_chain;
extern Lisp_Object active_handlers;

// Runs BODY under a catch for TAG. Returns its value or the one thrown.
template <class Body>
Lisp_Object call_under_catch(Lisp_Object tag, Body body, bool* threw = nullptr)
{
    catch_frame frame(tag);
    if (threw)
        *threw = false;
    try {
        return body();
    } catch (const lisp_exit& exit) {
        if (exit.target != &frame)
            throw;
        if (threw)
            *threw = true;
        return frame.value;
    }
}

[[noreturn]] Lisp_Object throw_to(Lisp_Object tag, Lisp_Object value);

// Only for call_with_handlers(): the first makes an entry for active_handlers, the second puts it at the front.
Lisp_Object new_condition_case_entry(Lisp_Object handlers);
void activate_condition_case_entry(Lisp_Object cell);

// Returns BODY's value. After a condition that HANDLERS accept, sets THREW and returns (ERROR-SYMBOL . DATA).
//
// HANDLERS is one of these:
// - t: accepts every condition.
// - the symbol `error': accepts every condition, but the debugger may run first.
// - a list of `condition-case' clauses. Then the result after a condition is ((ERROR-SYMBOL . DATA) . FORMS), with the
//   forms of the clause.
template <class Body> Lisp_Object call_with_handlers(Lisp_Object handlers, Body body, bool* threw)
{
    int depth = binding_depth();
    Lisp_Object cell = new_condition_case_entry(handlers);
    return call_under_catch(
        cell,
        [&] {
            activate_condition_case_entry(cell);
            return unwind_to_depth(depth, body());
        },
        threw);
}
template <class Body> Lisp_Object call_with_every_error_caught(Body body, bool* threw)
{
    return call_with_handlers(errors.error, body, threw);
}

Lisp_Object condition_case_core(Lisp_Object form, Lisp_Object variable, Lisp_Object handlers);

Lisp_Object signal(Lisp_Object error_symbol, Lisp_Object data);
void signal_quit_now();
