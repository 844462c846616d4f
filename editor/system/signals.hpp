// Timers that interrupt running Lisp code, and the signals that make quitting work.
#pragma once

#include <cstdint>

// For an absolute time of day; run_async_timeout gets the id when it is due.
int schedule_async_timeout(int64_t seconds, int microseconds);
void cancel_async_timeout(int id);

void install_interrupt_handlers(); // at every start, once the signal-event pipe is there
