#include "text/extent_changes.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "lisp/catch.hpp"
#include "text/extent.hpp"
#include "text/extent_list.hpp"
#include "text/extent_map.hpp"
#include "text/string_extents.hpp"
#include "text/text.hpp"

// The extents stay in the same order, so their indices can be changed without sorting the lists again.
void shift_extent_indices(Lisp_Object object, int from, int to, int amount)
{
    extent_info* info = object_extent_info(object);
    if (!info || info->extents.size() == 0)
        return;
    auto shift = [=](int32_t& index) { index = adjust_memory_index(index, from, to, amount); };
    auto shift_up_to_end = [=](int32_t& index) {
        bool is_affected = index <= to;
        if (is_affected)
            shift(index);
        return is_affected;
    };
    const extent_order &starts = info->extents.start_order, &ends = info->extents.end_order;
    starts.visit_from(starts.first_where([=](const extent& e) { return e.start > from; }),
                      [=](extent& e) { return shift_up_to_end(e.start); });
    ends.visit_from(ends.first_where([=](const extent& e) { return e.end > from; }),
                    [=](extent& e) { return shift_up_to_end(e.end); });
    if (info->stack.place >= 0)
        shift(info->stack.place);
    for_each_walk_over(info, [=](extent_walk& walk) {
        shift(walk.start);
        shift(walk.end);
    });
}

// Extents store memory indices. The new text at POSITION fills a part of the gap, so the text after the gap keeps its
// indices. Only extents that start or end at POSITION may have to change.
void stretch_extents_for_insertion(Lisp_Object object, int position, int length)
{
    for_each_walk_over(object_extent_info(object), [=](extent_walk& walk) {
        if (walk.end == position && walk.end_closed)
            walk.end += length;
    });
    map_extents(object, position, position, map_all_extents_closed, [=](extent* e) {
        const extent* root = extent_root_ancestor(e);
        bool leaves_start = e->start == position && e->start != e->end && root->flags.start_open;
        bool reaches_end = e->end == position && !root->flags.end_open;
        move_extent_ends(e, e->start + leaves_start * length, e->end + reaches_end * length);
        return false;
    });
}

void prepare_extents_for_deletion(Lisp_Object object, int from, int to)
{
    map_extents(object, from, to, map_all_extents_closed | map_end_closed, [=](extent* e) {
        if (extent_root_ancestor(e)->flags.detachable && from <= extent_start_pos(e) &&
            extent_end_pos(e) <= to)
            detach_extent(e);
        return false;
    });
}

void settle_extents_after_deletion(Lisp_Object object, int from, int to, int gap_size)
{
    int last = to + gap_size;
    auto settled = [=](int index) { return from < index && index <= last ? from : index; };
    // With these flags, map_extents also moves extent_info::stack to FROM, out of the deleted text.
    map_extents(object, from, to,
                map_all_extents_closed | map_start_or_end_in_region | map_end_closed,
                [=](extent* e) {
                    move_extent_ends(e, settled(e->start), settled(e->end));
                    return false;
                });
    for_each_walk_over(object_extent_info(object), [=](extent_walk& walk) {
        walk.start = settled(walk.start);
        walk.end = settled(walk.end);
    });
}

void adjust_string_extents(Lisp_Object string, int position, int new_size, int delta)
{
    ++position;
    if (delta < 0)
        settle_extents_after_deletion(string, position + delta, position, 0);
    shift_extent_indices(string, position, new_size - delta, delta);
}

void verify_extent_modifiable(Lisp_Object object, int from, int to, Lisp_Object inhibit)
{
    map_extents(object, from, to, from == to ? map_end_closed : map_start_open, [=](extent* e) {
        Lisp_Object value = root_aux(e).read_only;
        if (value != nil && (!is_cons(inhibit) || memq(value, inhibit) == nil))
            for (;;)
                signal(errors.buffer_read_only, list_of_one(object));
        return false;
    });
}
