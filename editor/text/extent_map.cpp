#include "text/extent_map.hpp"

#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/shared_symbols.hpp"
#include "core/value_stack.hpp"
#include "text/buffer.hpp"
#include "text/extent.hpp"
#include "text/extent_list.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <utility>

// ---- Flags

static constinit struct {
    symbol_global end_closed{"end-closed"}, start_open{"start-open"},
        all_extents_closed{"all-extents-closed"}, all_extents_open{"all-extents-open"},
        all_extents_closed_open{"all-extents-closed-open"},
        all_extents_open_closed{"all-extents-open-closed"}, start_in_region{"start-in-region"},
        end_in_region{"end-in-region"}, start_and_end_in_region{"start-and-end-in-region"},
        start_or_end_in_region{"start-or-end-in-region"}, negate_in_region{"negate-in-region"};
} symbols;

static constexpr struct {
    const symbol_global& name;
    int flag;
} flag_names[] = {
    {symbols.end_closed, map_end_closed},
    {symbols.start_open, map_start_open},
    {symbols.all_extents_closed, map_all_extents_closed},
    {symbols.all_extents_open, map_all_extents_open},
    {symbols.all_extents_closed_open, map_all_extents_closed_open},
    {symbols.all_extents_open_closed, map_all_extents_open_closed},
    {symbols.start_in_region, map_start_in_region},
    {symbols.end_in_region, map_end_in_region},
    {symbols.start_and_end_in_region, map_start_and_end_in_region},
    {symbols.start_or_end_in_region, map_start_or_end_in_region},
    {symbols.negate_in_region, map_negate_in_region},
};

static int flag_named(Lisp_Object name)
{
    check_symbol(name);
    for (auto [symbol, flag] : flag_names)
        if (name == symbol)
            return flag;
    signal_error_with_object("Invalid `map-extents' flag", name);
}

int map_extents_flags_from_arg(Lisp_Object names)
{
    if (names == t)
        return map_end_closed;
    if (names != nil && is_symbol(names))
        return flag_named(names);
    check_list(names);
    int flags = 0;
    for (; is_cons(names); names = cdr_of(names)) {
        int flag = flag_named(car_of(names));
        if (flags & map_all_extents_mask && flag & map_all_extents_mask)
            signal_error_formatted("Only one `all-extents-*' flag may be specified");
        if (flags & map_in_region_mask && flag & map_in_region_mask)
            signal_error_formatted("Only one `*-in-region' flag may be specified");
        flags |= flag;
    }
    return flags;
}

at_side at_side_from_arg(Lisp_Object at_flag)
{
    if (at_flag == nil || at_flag == shared.after)
        return at_side::after;
    check_symbol(at_flag);
    if (at_flag == shared.before)
        return at_side::before;
    if (at_flag == shared.at)
        return at_side::at;
    signal_error_with_object("Invalid AT-FLAG in `extent-at'", at_flag);
}

// ---- Whether an extent touches a range

struct openness {
    bool start, end;
};

static openness openness_of(const extent* e, int flags)
{
    if (e->start == e->end)
        return {false, false};
    switch (flags & map_all_extents_mask) {
    case map_all_extents_closed:
        return {false, false};
    case map_all_extents_open:
        return {true, true};
    case map_all_extents_closed_open:
        return {false, true};
    case map_all_extents_open_closed:
        return {true, false};
    default: {
        const extent* root = extent_root_ancestor(e);
        return {bool(root->flags.start_open), bool(root->flags.end_open)};
    }
    }
}

// An open start or end, of the extent or of the range, counts as half a character further inside. Positions are
// doubled here, so half a character is 1.
static bool is_in_region(const extent* e, int from, int to, int flags)
{
    if (from == to)
        flags = (flags | map_end_closed) & ~map_start_open;
    openness open = openness_of(e, flags);
    int low = 2 * from + bool(flags & map_start_open), high = 2 * to - !(flags & map_end_closed);
    int start = 2 * e->start + open.start, end = 2 * e->end - open.end;
    if (start > high || end < low)
        return false;

    // The test above has excluded extents that start after the region or end before it.
    bool start_inside = start >= low, end_inside = end <= high;
    bool passes = true;
    switch (flags & map_in_region_mask) {
    case map_start_in_region:
        passes = start_inside;
        break;
    case map_end_in_region:
        passes = end_inside;
        break;
    case map_start_and_end_in_region:
        passes = start_inside && end_inside;
        break;
    case map_start_or_end_in_region:
        passes = start_inside || end_inside;
        break;
    }
    return passes != bool(flags & map_negate_in_region);
}

bool extent_in_region_test(const extent* e, int from, int to, int flags)
{
    return is_in_region(e, position_to_memory_index(e->object, from),
                        position_to_memory_index(e->object, to), flags);
}

// ---- The walk

struct extent_visitor {
    Lisp_Object object;
    int flags;
    int after_start,
        after_end; // memory indices of the last extent to skip; -1: none is left to skip
    extent_walk& walk;
    bool (*function)(extent* e, void* data);
    void* data;

    bool comes_after(const extent* e)
    {
        if (after_start < 0)
            return true;
        if (e->start < after_start || (e->start == after_start && e->end >= after_end))
            return false;
        after_start = -1;
        return true;
    }

    // Returns true if the function ends the walk.
    bool visit(extent* e)
    {
        return comes_after(e) && is_in_region(e, walk.start, walk.end, flags) && function(e, data);
    }
};

// Visits the extents that cover the start of the range. Copies their list first, because a visit may change it.
static bool visit_covering_extents(extent_visitor& visitor, extent_info& info)
{
    value_stack_scope scope;
    const extent_order& covering = extent_stack_move(info, visitor.walk.start).start_order;
    int count = covering.size();
    Lisp_Object* extents = value_stack_take(count);
    for (int i = 0; i < count; ++i)
        extents[i] = to_lisp<extent>(covering[i]);
    for (int i = 0; i < count; ++i) {
        extent* e = as<extent>(extents[i]);
        if (!extent_detached_p(e) && e->object == visitor.object && visitor.visit(e))
            return true;
    }
    return false;
}

static bool is_waiting(extent_walk& walk, const extent* e)
{
    if (walk.moved.empty())
        return true;
    auto entry = walk.moved.find(e);
    return entry == walk.moved.end() || std::exchange(entry->second, false);
}

static void visit_rest(extent_visitor& visitor, const extent_info& info)
{
    extent_walk& walk = visitor.walk;
    const extent_order& order = walk.by_end ? info.extents.end_order : info.extents.start_order;
    for (;;) {
        extent* e;
        if (!walk.skipped.empty()) {
            e = walk.skipped.front();
            walk.skipped.erase(walk.skipped.begin());
        } else if (walk.index < order.size()) {
            e = order[walk.index];
            if ((walk.by_end ? e->end : e->start) > walk.end)
                return;
            ++walk.index;
        } else {
            return;
        }
        if (is_waiting(walk, e) && visitor.visit(e))
            return;
    }
}

void map_extents_engine(Lisp_Object object, int from, int to, int flags, const extent* after,
                        bool (*function)(extent* e, void* data), void* data)
{
    extent_info* info = object_extent_info(object);
    if (!info || info->extents.size() == 0)
        return;
    gc_protect guard(object);
    extent_walk walk(info, position_to_memory_index(object, from),
                     position_to_memory_index(object, to), flags & map_end_closed);
    extent_visitor visitor{
        object, flags, after ? after->start : -1, after ? after->end : -1, walk, function, data};
    int start = walk.start;
    int wanted_ends = flags & (map_in_region_mask | map_negate_in_region);
    if (wanted_ends == map_end_in_region) {
        walk.by_end = true;
        walk.index =
            info->extents.end_order.first_where([=](const extent& e) { return e.end >= start; });
    } else if (wanted_ends == map_start_in_region || wanted_ends == map_start_and_end_in_region) {
        walk.index = info->extents.start_order.first_where(
            [=](const extent& e) { return e.start >= start; });
    } else {
        walk.index =
            info->extents.start_order.first_where([=](const extent& e) { return e.start > start; });
        if (visit_covering_extents(visitor, *info))
            return;
    }
    visit_rest(visitor, *info);
}

// ---- Positions where extents start or end

int extent_next_change(Lisp_Object object, int position, bool absolute)
{
    int limit = absolute ? text_absolute_end(object) : text_end(object);
    extent_info* info = object_extent_info(object);
    if (!info || info->extents.size() == 0)
        return limit;
    int index = position_to_memory_index(object, position);
    const extent_order& covering = extent_stack_move(*info, index).end_order;
    const extent_order& all = info->extents.start_order;
    int start = all.first_where([=](const extent& e) { return e.start > index; });
    int end = covering.first_where([=](const extent& e) { return e.end > index; });
    if (start < all.size())
        limit = std::min(limit, memory_index_to_position(object, all[start]->start));
    if (end < covering.size())
        limit = std::min(limit, memory_index_to_position(object, covering[end]->end));
    return limit;
}

int extent_previous_change(Lisp_Object object, int position, bool absolute)
{
    int limit = is_string(object) ? 0 : absolute ? 1 : text_start(object);
    extent_info* info = object_extent_info(object);
    if (!info || info->extents.size() == 0)
        return limit;
    int index = position_to_memory_index(object, position);
    const extent_order& covering = extent_stack_move(*info, index).start_order;
    const extent_order& all = info->extents.end_order;
    int end = all.first_where([=](const extent& e) { return e.end >= index; });
    int start = covering.first_where([=](const extent& e) { return e.start >= index; });
    if (end > 0)
        limit = std::max(limit, memory_index_to_position(object, all[end - 1]->end));
    if (start > 0)
        limit = std::max(limit, memory_index_to_position(object, covering[start - 1]->start));
    return limit;
}

void define_extent_map_symbols()
{
    define_symbol_globals(symbols);
}
