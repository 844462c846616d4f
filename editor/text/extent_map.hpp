// Visiting the extents in a range, and finding positions where extents start or end.
#pragma once

#include "core/object.hpp"

struct extent_info;

// Which extents touch a range, and which of these to visit.
enum map_extents_flag {
    map_end_closed = 0x1, // the range includes its end position
    map_start_open = 0x2, // the range excludes its start position
    // These override the extents' own openness:
    map_all_extents_closed = 1 << 2,
    map_all_extents_open = 2 << 2,
    map_all_extents_closed_open = 3 << 2,
    map_all_extents_open_closed = 4 << 2,
    map_all_extents_mask = 7 << 2,
    // Visit only extents with these ends in the range:
    map_start_in_region = 1 << 5,
    map_end_in_region = 2 << 5,
    map_start_and_end_in_region = 3 << 5,
    map_start_or_end_in_region = 4 << 5,
    map_in_region_mask = 7 << 5,
    map_negate_in_region =
        0x100 // with one of the four flags above: visit the extents that it excludes
};
int map_extents_flags_from_arg(Lisp_Object names);

// Whether E touches the range from FROM to TO in its buffer or string, as FLAGS define this.
bool extent_in_region_test(const extent* e, int from, int to, int flags);

// Calls FUNCTION with each extent that touches the range, until it returns true. Extents are visited in the
// order of their starts; with map_end_in_region, in the order of their ends.
//
// FUNCTION may throw, and may change the text and the extents. The range is adjusted to changes of the text.
// Each extent that existed at the start is visited once, if it still touches the range when its turn comes.
//
// With AFTER, visits only extents after that one in start order.
void map_extents_engine(Lisp_Object object, int from, int to, int flags, const extent* after,
                        bool (*function)(extent* e, void* data), void* data);

template <class Function>
void map_extents(Lisp_Object object, int from, int to, int flags, Function function,
                 const extent* after = nullptr)
{
    map_extents_engine(
        object, from, to, flags, after,
        [](extent* e, void* data) { return bool((*static_cast<Function*>(data))(e)); }, &function);
}

// The side of a position on which an extent must cover text, or `at' if it only has to touch the position.
enum class at_side { after, before, at };
at_side at_side_from_arg(Lisp_Object at_flag);

// The innermost extent at POSITION for which WANTED is true; null if there is none.
template <class Predicate>
extent* innermost_extent_at(Lisp_Object object, int position, at_side side, Predicate wanted)
{
    extent* found = nullptr;
    map_extents(object, position - (side == at_side::before), position + (side == at_side::after),
                map_all_extents_closed | map_start_open, [&](extent* e) {
                    if (wanted(e))
                        found = e;
                    return false;
                });
    return found;
}

// The next position after POSITION where an extent starts or ends. If there is none, the end of the accessible
// region, or of the whole text with ABSOLUTE.
int extent_next_change(Lisp_Object object, int position, bool absolute);
int extent_previous_change(Lisp_Object object, int position, bool absolute);
