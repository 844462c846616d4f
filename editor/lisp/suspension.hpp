// Suspends errors in a piece of code: an error then only ends that code, silently or with a warning.
#pragma once

#include "core/errors.hpp"
#include "lisp/catch.hpp"

extern Lisp_Object errors_suspended;

// `signal' calls this while errors are suspended.
[[noreturn]] void leave_suspended_call(Lisp_Object error_symbol, Lisp_Object data);

// Suspends errors until the binding stack is unwound.
class error_suspension {
    int depth;

public:
    error_suspension(Lisp_Object warning_class, errb_mode behaviour);
    Lisp_Object finish(Lisp_Object value) const;
    static Lisp_Object tag();
};

// Returns BODY's value, or RETURN_VALUE if an error in it was suppressed.
template <class Body>
Lisp_Object call_suppressing_errors(Lisp_Object return_value, Lisp_Object warning_class,
                                    errb_mode behaviour, Body body)
{
    lisp_assert(is_symbol(warning_class) && warning_class != nil);
    if (behaviour == errb_mode::signal)
        return body();
    error_suspension suspension(warning_class, behaviour);
    bool threw;
    Lisp_Object value = call_under_catch(error_suspension::tag(), body, &threw);
    return suspension.finish(threw ? return_value : value);
}

void define_suspension_variables();
