// What becomes of calls of the X library and the toolkit when their display's connection breaks.
//
// The library may notice that in any call, and the toolkit and Motif would go on without answers and
// crash. So whatever asks a server runs as an `x_attempt': all functions down to there are left, by a
// throw. Each operation of the console type tells what its callers see of a loss.
#pragma once

#include "lisp/catch.hpp"

enum class loss_mode : uint8_t {
    ignore, // requests to a lost display do nothing: to free what was there; also outside of all scopes
    wait, // the same, but a new loss ends the attempt
    ask,  // each question to a lost display ends the attempt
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

// False: the connection broke.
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

template <auto Operation> constexpr auto* unless_lost = x_operation<Operation>::unless_lost;
template <auto Operation> constexpr auto* error_if_lost = x_operation<Operation>::error_if_lost;
template <auto Operation> constexpr auto* even_if_lost = x_operation<Operation>::even_if_lost;

void x_guard_dispatching(Display* display); // of its events, too: the toolkit counts how deep it is
void x_watch_connections();                 // before the first one
