// Visiting the extents of a range, and finding the places where extents begin and end.
#pragma once

#include "core/object.hpp"

struct extent_info;

// Whether a range or an extent that ends, or begins, where the other begins or ends touches it.
enum map_extents_flag {
    map_end_closed = 0x1, // the range includes its end position
    map_start_open = 0x2, // the range excludes its start position
    // Instead of the extents' own openness:
    map_all_extents_closed = 1 << 2,
    map_all_extents_open = 2 << 2,
    map_all_extents_closed_open = 3 << 2,
    map_all_extents_open_closed = 4 << 2,
    map_all_extents_mask = 7 << 2,
    // Only the extents of which these ends lie in the range:
    map_start_in_region = 1 << 5,
    map_end_in_region = 2 << 5,
    map_start_and_end_in_region = 3 << 5,
    map_start_or_end_in_region = 4 << 5,
    map_in_region_mask = 7 << 5,
    map_negate_in_region = 0x100 // only the others
};
int map_extents_flags_from_arg(Lisp_Object names);

// FROM and TO are positions in the object of E.
bool extent_in_region_test(const extent* e, int from, int to, int flags);

// Calls FUNCTION with each extent that touches the range, in display order (with `end-in-region' in
// the order of their ends), until it returns true.
//
// The function may do whatever it likes: run Lisp, change the text (the range moves along), throw,
// and attach, move and destroy extents. The walk visits those that were there when it began, each
// once, if it still touches the range when its turn comes.
//
// With AFTER, only those that come behind that extent in display order are visited.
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

// On which side of a position an extent must have text, or whether it only has to touch it.
enum class at_side { after, before, at };
at_side at_side_from_arg(Lisp_Object at_flag);

// The innermost extent there that is WANTED; null: none.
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

// The nearest place behind, or before, POSITION where an extent begins or ends, else the end or the
// beginning: of all the text, or of the accessible region.
int extent_next_change(Lisp_Object object, int position, bool absolute);
int extent_previous_change(Lisp_Object object, int position, bool absolute);
