// Handles the loss of the connection to an X display.
//
// Any call of the X library can discover the loss. The toolkit and Motif would then go on without
// replies and crash. So code that talks to a server runs inside an `x_attempt', and a loss throws
// out of it. The templates at the end of this file do this for the operations of the console type.
#pragma once

#include "lisp/catch.hpp"

// Tells when a lost display makes x_attempt() stop. If it does not stop, requests to that display do nothing.
enum class loss_mode : uint8_t {
    ignore, // never; the default
    wait,   // if the connection breaks during the attempt
    ask,    // also if the attempt needs an answer from a display that was lost earlier
};

class x_loss_scope {
    loss_mode outer;

public:
    explicit x_loss_scope(loss_mode mode);
    ~x_loss_scope();
    x_loss_scope(const x_loss_scope&) = delete;
    x_loss_scope& operator=(const x_loss_scope&) = delete;
};

Lisp_Object x_attempt_tag();
void signal_display_lost();
void x_end_connection(device* d);

// Run WORK. Return false if a lost display stopped it.
template <class Work> bool x_attempt(loss_mode mode, Work work)
{
    bool broke;
    call_under_catch(
        x_attempt_tag(),
        [&] {
            x_loss_scope scope(mode);
            work();
            return nil;
        },
        &broke);
    return !broke;
}

template <auto Operation, class = decltype(+Operation)> struct x_operation;
template <auto Operation, class Result, class... Arguments>
struct x_operation<Operation, Result (*)(Arguments...)> {
    static Result attempt(void (*when_lost)(), Arguments... arguments)
    {
        if constexpr (std::is_void_v<Result>) {
            if (!x_attempt(loss_mode::ask, [&] { Operation(arguments...); }))
                when_lost();
        } else {
            Result result{};
            if constexpr (std::is_same_v<Result, Lisp_Object>)
                result = nil;
            if (!x_attempt(loss_mode::ask, [&] { result = Operation(arguments...); }))
                when_lost();
            return result;
        }
    }
    static Result unless_lost(Arguments... arguments)
    {
        return attempt([] {}, arguments...);
    }
    static Result error_if_lost(Arguments... arguments)
    {
        return attempt(signal_display_lost, arguments...);
    }
    static Result even_if_lost(Arguments... arguments)
    {
        x_loss_scope scope(loss_mode::ignore);
        return Operation(arguments...);
    }
};

// Do OPERATION. If a lost display stops it, return nil or 0.
template <auto Operation> constexpr auto* unless_lost = x_operation<Operation>::unless_lost;
// Do OPERATION. If a lost display stops it, signal an error.
template <auto Operation> constexpr auto* error_if_lost = x_operation<Operation>::error_if_lost;
// Do all of OPERATION. Requests to a lost display do nothing.
template <auto Operation> constexpr auto* even_if_lost = x_operation<Operation>::even_if_lost;

void x_guard_dispatching(Display* display); // catches losses inside of the toolkit's dispatching
void x_watch_connections();                 // call before the first display is opened
