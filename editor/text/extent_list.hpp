// The extents of a buffer or string in two orders, the stack of extents at one position, and the active walks.
#pragma once

#include "core/object.hpp"
#include "text/extent_order.hpp"

#include <unordered_map>
#include <vector>

// Extents with equal ranges are in insertion order in start_order, and in the reverse order in end_order.
struct extent_order_list {
    extent_order start_order; // of two with the same start, the longer one comes first
    extent_order end_order;   // of two with the same end, the shorter one comes first

    int size() const { return start_order.size(); }
    void make_room();
    void clear();
    void release();
};

struct extent_place {
    int in_start_order, in_end_order;
};
extent_place extent_order_insert(extent_order_list& list, extent* e);
extent_place extent_order_delete(extent_order_list& list, extent* e);
int index_in_start_order(const extent_order_list& list, const extent* e); // E must be in the list

// A buffer always has this record. A string gets it with its first extent, at the head of its property list.
struct extent_info : lcrecord_head {
    extent_order_list extents;
    // The extents with START <= PLACE <= END. They are kept because the next query is usually near PLACE.
    struct {
        extent_order_list extents;
        int32_t place; // a memory index; -1: nowhere
    } stack;
    static record_type_pair type;
};

extent_info* object_extent_info(Lisp_Object object); // null if it has none
extent_info* object_extent_info_creating(Lisp_Object buffer_or_string);
const extent_order_list& extent_stack_move(extent_info& info, int place);

// The caller must have set E's range, and reserved memory with make_room.
void extent_list_add(extent_info& info, extent* e);
void extent_list_remove(extent_info& info, extent* e);
void detach_every_extent(Lisp_Object object);

// A walk over the extents in a range (extent_map.hpp). The function it calls may do anything, so the walk is
// notified of every change of the list and of the text.
struct extent_walk {
    extent_walk* outer;
    const extent_info* info;
    int start, end; // memory indices; text inserted at the end is outside, unless END_CLOSED
    bool end_closed;
    bool by_end; // visit extents in the order of their ends
    int index;   // of the next extent
    // For each extent that was attached or detached during the walk: whether the walk must still visit it.
    std::unordered_map<const extent*, bool> moved;
    // Extents that are still to be visited, although they have moved to places before INDEX.
    std::vector<extent*> skipped;

    extent_walk(const extent_info* info, int start, int end, bool end_closed);
    ~extent_walk();
    extent_walk(const extent_walk&) = delete;
    extent_walk& operator=(const extent_walk&) = delete;
};
extern extent_walk* innermost_extent_walk;

template <class Function> void for_each_walk_over(const extent_info* info, Function function)
{
    for (extent_walk* walk = innermost_extent_walk; walk; walk = walk->outer)
        if (walk->info == info)
            function(*walk);
}
