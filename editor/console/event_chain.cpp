// Chains of events, linked by the member `next' of each event. A queue is a chain with pointers to its head and tail.

#include "console/event.hpp"
#include "core/errors.hpp"

void free_event_chain(Lisp_Object chain)
{
    while (chain != nil) {
        Lisp_Object next = as_event(chain)->next;
        deallocate_event(chain);
        chain = next;
    }
}

void event_chain_append(Lisp_Object event, Lisp_Object* head, Lisp_Object* tail)
{
    lisp_assert(as_event(event)->next == nil);
    lisp_assert(*tail != event);
    if (*tail == nil)
        *head = event;
    else
        as_event(*tail)->next = event;
    *tail = event;
    lisp_assert(event != as_event(event)->next);
}

Lisp_Object event_chain_pop(Lisp_Object* head, Lisp_Object* tail)
{
    Lisp_Object event = *head;
    *head = as_event(event)->next;
    as_event(event)->next = nil;
    if (*head == nil)
        *tail = nil;
    return event;
}

void event_chain_append_chain(Lisp_Object chain, Lisp_Object* head, Lisp_Object* tail)
{
    if (chain == nil)
        return;
    if (*head == nil)
        *head = chain;
    else
        as_event(*tail)->next = chain;
    *tail = event_chain_last(chain);
}

Lisp_Object event_chain_last(Lisp_Object chain)
{
    while (as_event(chain)->next != nil)
        chain = as_event(chain)->next;
    return chain;
}

int event_chain_length(Lisp_Object chain)
{
    int length = 0;
    for (; chain != nil; chain = as_event(chain)->next)
        ++length;
    return length;
}

Lisp_Object event_chain_at(Lisp_Object chain, int n)
{
    while (n-- > 0 && chain != nil)
        chain = as_event(chain)->next;
    return chain;
}

Lisp_Object event_chain_previous(Lisp_Object chain, Lisp_Object event)
{
    Lisp_Object previous = nil;
    for (; chain != event; chain = as_event(chain)->next) {
        lisp_assert(chain != nil);
        previous = chain;
    }
    return previous;
}

Lisp_Object duplicate_event_chain(Lisp_Object chain)
{
    Lisp_Object head = nil, tail = nil;
    for (; chain != nil; chain = as_event(chain)->next)
        event_chain_append(copy_event(chain), &head, &tail);
    return head;
}
