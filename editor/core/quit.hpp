// The quit check that every loop over user data makes.
#pragma once

#include "core/object.hpp"

extern volatile int async_event_pending; // set by signal handlers
extern Lisp_Object quit_flag;            // `critical' quits even while quitting is inhibited
extern Lisp_Object inhibit_quit;
extern uint32_t quits_by_character; // so many times the quit check has quit
extern bool last_quit_was_signal;   // from the controlling terminal, not from a display

// Runs due asynchronous work and signals `quit' when that is wanted and allowed.
void quit_check_slow();

inline bool quit_check_is_due()
{
    return __builtin_expect(async_event_pending || quit_flag != nil, 0);
}
inline void quit_check()
{
    if (quit_check_is_due())
        quit_check_slow();
}

// An unwind handler, for who has put aside that the user wants to quit.
Lisp_Object restore_quit_flag(Lisp_Object saved);

// Would the quit check quit? Looks for the quit character, but runs no Lisp.
bool quit_is_due();

// From here to the unwinding of the binding stack nothing quits, nor is the quit character looked for.
void begin_no_quit_check();
