// Timers in the order of their times. The terminal's event source has one queue, the interval timer another.
#pragma once

#include <cstdint>
#include <sys/time.h>

struct timer_node {
    int32_t id; // never 0
    int32_t microseconds;
    int64_t seconds; // from 1970 until the timer runs out
    timer_node* next;
};

int timer_queue_insert(timer_node** queue, int64_t seconds, int microseconds); // returns its id
void timer_queue_remove(timer_node** queue, int id);                           // if it is there
bool timer_queue_time_left(const timer_node* queue, timeval* left); // false: there is no timer
int timer_queue_pop(timer_node** queue); // the first one's id; there must be one

timeval time_of_day_after(int64_t milliseconds);
inline bool is_later(const timeval& a, const timeval& b)
{
    return a.tv_sec != b.tv_sec ? a.tv_sec > b.tv_sec : a.tv_usec > b.tv_usec;
}
