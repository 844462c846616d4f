#include "text/extent_list.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/pure_space.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"
#include "text/extent_changes.hpp"
#include "text/string_extents.hpp"

#include <algorithm>

// ---- The orders

void extent_order_list::make_room()
{
    start_order.make_room();
    end_order.make_room();
}

void extent_order_list::clear()
{
    start_order.clear();
    end_order.clear();
}

void extent_order_list::release()
{
    start_order.release();
    end_order.release();
}

extent_place extent_order_insert(extent_order_list& list, extent* e)
{
    list.make_room();
    extent_place place = {
        list.start_order.first_where([e](const extent& other) {
            return other.start != e->start ? other.start > e->start : other.end < e->end;
        }),
        list.end_order.first_where([e](const extent& other) {
            return other.end != e->end ? other.end > e->end : other.start <= e->start;
        })};
    list.start_order.insert(place.in_start_order, e);
    list.end_order.insert(place.in_end_order, e);
    return place;
}

int index_in_start_order(const extent_order_list& list, const extent* e)
{
    int index = list.start_order.first_where([e](const extent& other) {
        return other.start != e->start ? other.start > e->start : other.end <= e->end;
    });
    index = list.start_order.index_from(index, e);
    lisp_assert(index < list.size());
    return index;
}

static int index_in_end_order(const extent_order_list& list, const extent* e)
{
    int index = list.end_order.first_where([e](const extent& other) {
        return other.end != e->end ? other.end > e->end : other.start < e->start;
    });
    index = list.end_order.index_before(index, e);
    lisp_assert(index >= 0);
    return index;
}

extent_place extent_order_delete(extent_order_list& list, extent* e)
{
    extent_place place = {index_in_start_order(list, e), index_in_end_order(list, e)};
    list.start_order.erase(place.in_start_order);
    list.end_order.erase(place.in_end_order);
    return place;
}

// ---- The record

static Lisp_Object mark_extent_info(Lisp_Object x, mark_function mark)
{
    const extent_order& order = as<extent_info>(x)->extents.start_order;
    for (int i = 0; i < order.size(); ++i)
        mark(to_lisp<extent>(order[i]));
    return nil;
}

static void finalize_extent_info(void* record, bool for_disksave)
{
    if (for_disksave)
        return;
    auto* info = static_cast<extent_info*>(record);
    info->extents.release();
    info->stack.extents.release();
}

constinit record_type_pair extent_info::type{{.type_name = "extent-info",
                                              .mark_method = mark_extent_info,
                                              .print_method = print_internal_object,
                                              .finalize_method = finalize_extent_info,
                                              .fixed_size = sizeof(extent_info)}};

bool is_extent_info(Lisp_Object x)
{
    return is<extent_info>(x);
}

static extent_info* new_extent_info()
{
    auto* info = new_lcrecord_of<extent_info>();
    info->stack.place = -1;
    return info;
}

extent_info* object_extent_info(Lisp_Object object)
{
    Lisp_Object info = nil;
    if (is<buffer>(object))
        info = as<buffer>(object)->extent_info;
    else if (is_string(object) && is_cons(as_string(object).plist))
        info = car_of(as_string(object).plist);
    return is_extent_info(info) ? as<extent_info>(info) : nullptr;
}

extent_info* object_extent_info_creating(Lisp_Object object)
{
    if (extent_info* info = object_extent_info(object))
        return info;
    lisp_assert(is_string(object));
    // The collector does not scan constants, so nothing would protect the extents.
    if (is_pure_object(object))
        signal_read_only_object();
    extent_info* info = new_extent_info();
    as_string(object).plist = cons(to_lisp(info), as_string(object).plist);
    return info;
}

void setup_buffer_extent_info(buffer* b)
{
    b->extent_info = to_lisp(new_extent_info());
}

static void empty_stack(extent_info& info)
{
    info.stack.extents.clear();
    info.stack.place = -1;
}

void detach_every_extent(Lisp_Object object)
{
    extent_info* info = object_extent_info(object);
    if (!info)
        return;
    for (int i = 0; i < info->extents.size(); ++i) {
        extent* e = info->extents.start_order[i];
        e->start = e->end = -1;
    }
    info->extents.clear();
    empty_stack(*info);
    for_each_walk_over(info, [](extent_walk& walk) { walk.skipped.clear(); });
}

void free_buffer_extents(buffer* b)
{
    detach_every_extent(to_lisp(b));
    if (extent_info* info = object_extent_info(to_lisp(b))) {
        info->extents.release();
        info->stack.extents.release();
    }
}

// X is the first element of a string's property list. If X holds the string's extents, this frees their stack (see
// below), and the next query builds it anew. The collector calls this when it marks a string.
void forget_extent_stack(Lisp_Object x)
{
    Lisp_Object unmarked = {x.word & ~mark_bit};
    if (!is_extent_info(unmarked))
        return;
    as<extent_info>(unmarked)->stack.extents.release();
    as<extent_info>(unmarked)->stack.place = -1;
}

// ---- The stack

// The stack holds the extents at one place. When it moves to another place, single extents are added and removed. But
// if more than this many extents start or end between the two places, the stack is built anew.
constexpr int most_to_pass = 500;

static void find_covering(const extent_order& starts, int place, extent_order_list& covering)
{
    covering.clear();
    int count = starts.first_where([=](const extent& e) { return e.start > place; });
    for (int i = 0, end; i < count; i = end) {
        end = starts.end_of_block(i);
        if (starts.last_end_in_block(i) >= place)
            for (int j = i; j < std::min(end, count); ++j)
                if (starts[j]->end >= place)
                    extent_order_insert(covering, starts[j]);
    }
}

static void move_forward(const extent_order& starts, int from, int to, extent_order_list& covering)
{
    int i = starts.first_where([=](const extent& e) { return e.start > from; });
    int end = starts.first_where([=](const extent& e) { return e.start > to; });
    if (end - i > most_to_pass) {
        find_covering(starts, to, covering);
        return;
    }
    // Go backwards: if several extents have the same range, extent_order_delete() is fastest for the
    // last of them.
    for (int left = covering.end_order.first_where([=](const extent& e) { return e.end >= to; });
         left > 0; --left)
        extent_order_delete(covering, covering.end_order[left - 1]);
    for (; i < end; ++i)
        if (starts[i]->end >= to)
            extent_order_insert(covering, starts[i]);
}

static void move_backward(const extent_order_list& all, int from, int to,
                          extent_order_list& covering)
{
    const extent_order& ends = all.end_order;
    int i = ends.first_where([=](const extent& e) { return e.end >= from; });
    int end = ends.first_where([=](const extent& e) { return e.end >= to; });
    if (i - end > most_to_pass) {
        find_covering(all.start_order, to, covering);
        return;
    }
    int left = covering.start_order.first_where([=](const extent& e) { return e.start > to; });
    while (left < covering.size())
        extent_order_delete(covering, covering.start_order[left]);
    while (--i >= end)
        if (ends[i]->start <= to)
            extent_order_insert(covering, ends[i]);
}

const extent_order_list& extent_stack_move(extent_info& info, int place)
{
    extent_order_list& covering = info.stack.extents;
    int old_place = info.stack.place;
    if (place == old_place)
        return covering;
    // If memory runs out below, the stack stays incomplete. The -1 makes the next query build it anew.
    info.stack.place = -1;
    if (old_place == -1)
        find_covering(info.extents.start_order, place, covering);
    else if (place > old_place)
        move_forward(info.extents.start_order, old_place, place, covering);
    else
        move_backward(info.extents, old_place, place, covering);
    info.stack.place = place;
    return covering;
}

static bool covers_stack(const extent_info& info, const extent* e)
{
    return e->start <= info.stack.place && info.stack.place <= e->end;
}

// ---- Active walks

extent_walk* innermost_extent_walk;

extent_walk::extent_walk(const extent_info* info, int start, int end, bool end_closed)
    : outer(innermost_extent_walk), info(info), start(start), end(end), end_closed(end_closed),
      by_end(false), index(0)
{
    innermost_extent_walk = this;
}

extent_walk::~extent_walk()
{
    innermost_extent_walk = outer;
}

// ---- Additions and removals

void extent_list_add(extent_info& info, extent* e)
{
    // While there are no extents, changes of the text do not adjust the stack's place. So it may be wrong now.
    if (info.extents.size() == 0)
        info.stack.place = -1;
    extent_place place = extent_order_insert(info.extents, e);
    if (covers_stack(info, e))
        extent_order_insert(info.stack.extents, e);
    for_each_walk_over(&info, [&](extent_walk& walk) {
        bool waits = walk.moved.try_emplace(e, false).first->second;
        if ((walk.by_end ? place.in_end_order : place.in_start_order) < walk.index) {
            ++walk.index;
            if (waits)
                walk.skipped.push_back(e);
        }
    });
}

void extent_list_remove(extent_info& info, extent* e)
{
    extent_place place = extent_order_delete(info.extents, e);
    if (covers_stack(info, e))
        extent_order_delete(info.stack.extents, e);
    for_each_walk_over(&info, [&](extent_walk& walk) {
        bool is_ahead = (walk.by_end ? place.in_end_order : place.in_start_order) >= walk.index;
        walk.moved.try_emplace(e, is_ahead);
        std::erase(walk.skipped, e);
        if (!is_ahead)
            --walk.index;
    });
}
