// Timers that interrupt running Lisp code, and the signals for quitting.
#pragma once

#include <cstdint>

void install_interrupt_handlers(); // at every start, after the signal-event pipe was made

// Calls run_async_timeout with the returned id at the given time. The seconds count from 1970.
int schedule_async_timeout(int64_t seconds, int microseconds);
void cancel_async_timeout(int id);

extern volatile int input_signal_count;
