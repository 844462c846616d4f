// Timers that interrupt running Lisp code, and the signals that make quitting work.
#pragma once

#include <cstdint>

void install_interrupt_handlers(); // at every start, once the signal-event pipe is there

// For an absolute time of day; run_async_timeout gets the id when it is due.
int schedule_async_timeout(int64_t seconds, int microseconds);
void cancel_async_timeout(int id);

// Between these no timer is due and no terminal signals its input. They nest.
void block_async_interrupts();
void unblock_async_interrupts();
void sleep_without_async_timers(int seconds);

extern volatile int input_signal_count; // how often input was signalled
