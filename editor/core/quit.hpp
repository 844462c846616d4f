// The quit check, which every loop over user data must make.
#pragma once

#include "core/object.hpp"

extern volatile int async_event_pending; // set by signal handlers
extern Lisp_Object quit_flag;            // `critical' quits even while inhibit_quit is set
extern Lisp_Object inhibit_quit;
extern uint32_t quits_by_character; // how often C-g or `quit-flag' has quit something

// Runs pending asynchronous work, and signals `quit' if it was requested and is allowed.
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

Lisp_Object restore_quit_flag(Lisp_Object saved); // an unwind handler

// Whether the quit check would quit. Looks for the quit character, but runs no Lisp.
bool quit_is_due();

// Until the binding stack is unwound, nothing quits, and nothing looks for the quit character.
void begin_no_quit_check();
