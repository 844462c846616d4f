#include "system/timer_queue.hpp"

#include "core/dynarr.hpp"
#include "core/errors.hpp"

static constinit block_pool timer_node_pool = block_pool_new(sizeof(timer_node));
static uint32_t timer_id_counter;

int timer_queue_insert(timer_node** queue, int64_t seconds, int microseconds)
{
    auto* timer = static_cast<timer_node*>(block_pool_alloc(&timer_node_pool));
    if (++timer_id_counter > INT32_MAX)
        timer_id_counter = 1;
    while (*queue && ((*queue)->seconds < seconds ||
                      ((*queue)->seconds == seconds && (*queue)->microseconds <= microseconds)))
        queue = &(*queue)->next;
    *timer = {int32_t(timer_id_counter), microseconds, seconds, *queue};
    *queue = timer;
    return timer->id;
}

static void unlink_timer(timer_node** link)
{
    timer_node* timer = *link;
    *link = timer->next;
    block_pool_free(&timer_node_pool, timer);
}

void timer_queue_remove(timer_node** queue, int id)
{
    while (*queue && (*queue)->id != id)
        queue = &(*queue)->next;
    if (*queue)
        unlink_timer(queue);
}

bool timer_queue_time_left(const timer_node* queue, timeval* left)
{
    *left = {};
    if (!queue)
        return false;
    timeval now, due = {time_t(queue->seconds), queue->microseconds};
    gettimeofday(&now, nullptr);
    if (is_later(due, now))
        timersub(&due, &now, left);
    return true;
}

int timer_queue_pop(timer_node** queue)
{
    lisp_assert(*queue);
    int id = (*queue)->id;
    unlink_timer(queue);
    return id;
}

timeval time_of_day_after(int64_t milliseconds)
{
    timeval now, wait = {time_t(milliseconds / 1000), suseconds_t(milliseconds % 1000 * 1000)},
                 then;
    gettimeofday(&now, nullptr);
    timeradd(&now, &wait, &then);
    return then;
}
