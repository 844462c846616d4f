// What becomes of calls of the X library and the toolkit when their display's connection breaks.
//
// The library notices a loss in any call, and the toolkit and Motif would go on without answers and
// crash. So the operations of the console type and whatever else asks a server run as `x_attempt':
// when the connection breaks, all functions down to there are left, by a throw.
#pragma once

#include "lisp/catch.hpp"

enum class loss_mode : uint8_t {
    ignore, // requests to a lost display do nothing: to free what was there; also outside of all scopes
    wait, // the same, but a new loss ends the attempt
    ask,  // each question to a lost display ends the attempt
};

class x_loss_scope {
    loss_mode outer;
    int resource_setting_depth,
        specifier_change_depth; // an attempt that ended leaves them as they are

public:
    explicit x_loss_scope(loss_mode mode);
    ~x_loss_scope();
    x_loss_scope(const x_loss_scope&) = delete;
    x_loss_scope& operator=(const x_loss_scope&) = delete;
};

Lisp_Object x_attempt_tag();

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

void x_guard_dispatching(Display* display); // of its events, too: the toolkit counts how deep it is
int x_connection_lost_handler(Display* display);
