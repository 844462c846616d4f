// Primitives for extents: creating, moving, finding and mapping over them.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/weak_lists.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/extent.hpp"
#include "text/extent_list.hpp"
#include "text/extent_map.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"

#include <algorithm>

Lisp_Object highlighted_extent_memo;
int mouse_highlight_priority;

static Lisp_Object lisp_or_nil(const extent* e)
{
    return e ? to_lisp(e) : nil;
}

// (extentp OBJECT)
// Return t if OBJECT is an extent.
static Lisp_Object extentp(Lisp_Object x)
{
    return box_bool(is<extent>(x));
}

// (extent-live-p OBJECT)
// Return t if OBJECT is an extent that has not been deleted.
static Lisp_Object extent_live_p(Lisp_Object x)
{
    return box_bool(is<extent>(x) && !extent_destroyed_p(as<extent>(x)));
}

// (extent-detached-p EXTENT)
// Return t if EXTENT has no range in a buffer or string.
static Lisp_Object is_extent_detached(Lisp_Object extent)
{
    return box_bool(extent_detached_p(extent_from_arg(extent)));
}

// (extent-object EXTENT)
// Return the buffer or string that EXTENT belongs to, or nil.
static Lisp_Object extent_object(Lisp_Object extent)
{
    return extent_from_arg(extent)->object;
}

// (extent-start-position EXTENT)
// Return the position where EXTENT starts, or nil if it is detached.
static Lisp_Object extent_start_position(Lisp_Object extent)
{
    const ::extent* e = extent_from_arg(extent);
    return extent_detached_p(e) ? nil : box_int(extent_start_pos(e));
}

// (extent-end-position EXTENT)
// Return the position where EXTENT ends, or nil if it is detached.
static Lisp_Object extent_end_position(Lisp_Object extent)
{
    const ::extent* e = extent_from_arg(extent);
    return extent_detached_p(e) ? nil : box_int(extent_end_pos(e));
}

// (extent-length EXTENT)
// Return the number of characters that EXTENT covers.
static Lisp_Object extent_length(Lisp_Object extent)
{
    const ::extent* e = extent_from_arg(extent, extent_need::attachment);
    return box_int(extent_end_pos(e) - extent_start_pos(e));
}

// ---- Neighbours

// The neighbour of the extent X, or the first (STEP 1) or last (-1) extent of the buffer or string X.
static Lisp_Object neighbour(Lisp_Object x, int step)
{
    const extent* e = is<extent>(x) ? extent_from_arg(x, extent_need::attachment) : nullptr;
    const extent_info* info = object_extent_info(e ? e->object : buffer_or_string_from_arg(x));
    if (!info)
        return nil;
    int index = e          ? index_in_start_order(info->extents, e) + step
                : step > 0 ? 0
                           : info->extents.size() - 1;
    return 0 <= index && index < info->extents.size()
               ? to_lisp<extent>(info->extents.start_order[index])
               : nil;
}

// (next-extent EXTENT-OR-OBJECT)
// Return the extent after an extent, or the first one of a buffer or string; nil if there is none.
// Extents are ordered by their start; of those with the same start, longer ones
// come first.
static Lisp_Object next_extent(Lisp_Object x)
{
    return neighbour(x, 1);
}

// (previous-extent EXTENT-OR-OBJECT)
// Return the extent before an extent, or the last one of a buffer or string; nil if there is none.
// See `next-extent'.
static Lisp_Object previous_extent(Lisp_Object x)
{
    return neighbour(x, -1);
}

// (next-extent-change POS &optional OBJECT)
// Return the next position after POS where an extent of OBJECT starts or ends, or OBJECT's end.
// OBJECT is a buffer or string; nil means the current buffer.
static Lisp_Object next_extent_change(Lisp_Object position, Lisp_Object object)
{
    object = buffer_or_string_from_arg(object);
    return box_int(
        extent_next_change(object, text_pos_from_arg(object, position, position_whole_text), true));
}

// (previous-extent-change POS &optional OBJECT)
// Return the last position before POS where an extent of OBJECT starts or ends.
// If there is none, return OBJECT's start. OBJECT is a buffer or string; nil
// means the current buffer.
static Lisp_Object previous_extent_change(Lisp_Object position, Lisp_Object object)
{
    object = buffer_or_string_from_arg(object);
    return box_int(extent_previous_change(
        object, text_pos_from_arg(object, position, position_whole_text), true));
}

// ---- Parents

// (extent-parent EXTENT)
// Return EXTENT's parent, or nil if it has none.
// An extent with a parent uses the parent's properties instead of its own.
static Lisp_Object extent_parent(Lisp_Object extent)
{
    return extent_aux(extent_from_arg(extent)).parent;
}

// (extent-children EXTENT)
// Return a list of the extents whose parent is EXTENT.
static Lisp_Object extent_children(Lisp_Object extent)
{
    Lisp_Object children = extent_aux(extent_from_arg(extent)).children;
    return children == nil ? nil : copy_sequence(as<weak_list>(children)->list);
}

static bool shows_invisible(Lisp_Object extent)
{
    return extent != nil && root_aux(as<::extent>(extent)).invisible != nil;
}

static void change_parent(extent* e, extent* parent)
{
    Lisp_Object old_parent = extent_aux(e).parent;
    if (old_parent == lisp_or_nil(parent))
        return;
    bool visibility_changes = shows_invisible(old_parent) != shows_invisible(lisp_or_nil(parent));
    set_parent_of_extent(e, parent);
    // Even if E now shows nothing, the look that it had from its old parent must go.
    notify_extent_display_change(e, true, visibility_changes);
}

// (set-extent-parent EXTENT PARENT)
// Make PARENT the parent of EXTENT, so that EXTENT shares PARENT's properties.
// Changing EXTENT's properties then changes PARENT. If PARENT is nil, EXTENT
// has its own properties again.
static Lisp_Object set_extent_parent(Lisp_Object extent, Lisp_Object parent)
{
    ::extent* e = extent_from_arg(extent);
    ::extent* new_parent = parent == nil ? nullptr : extent_from_arg(parent);
    for (Lisp_Object x = parent; x != nil; x = extent_aux(as<::extent>(x)).parent)
        if (x == extent)
            signal_error_with_object("Circular parent chain would result", extent);
    change_parent(e, new_parent);
    return nil;
}

// ---- Creation, deletion and position

static extent* new_extent_of(Lisp_Object object)
{
    extent* e = as<extent>(new_extent_record());
    if (object != nil)
        object_extent_info_creating(object);
    e->object = object;
    return e;
}

// (make-extent FROM TO &optional BUFFER-OR-STRING)
// Return a new extent that covers the text between FROM and TO of BUFFER-OR-STRING.
// BUFFER-OR-STRING defaults to the current buffer. If FROM and TO are nil, the
// extent is detached, and belongs to BUFFER-OR-STRING or to nothing.
static Lisp_Object make_extent(Lisp_Object from, Lisp_Object to, Lisp_Object object)
{
    if (from == nil && to == nil)
        return to_lisp(new_extent_of(object == nil ? nil : buffer_or_string_from_arg(object)));
    object = buffer_or_string_from_arg(object);
    int start, end;
    text_range_from_args(object, from, to, &start, &end, position_whole_text);
    extent* e = new_extent_of(object);
    place_extent(e, start, end, object);
    return to_lisp(e);
}

// (copy-extent EXTENT &optional BUFFER-OR-STRING)
// Return a detached extent with the properties of EXTENT.
// It belongs to BUFFER-OR-STRING, by default to the same object as EXTENT.
static Lisp_Object copy_extent(Lisp_Object extent, Lisp_Object object)
{
    ::extent* e = extent_from_arg(extent);
    return to_lisp(copy_extent_internal(
        e, -1, -1, object == nil ? e->object : buffer_or_string_from_arg(object)));
}

void destroy_extent(extent* e)
{
    detach_extent(e);
    if (extent_aux(e).children != nil)
        for (weak_list* children = as<weak_list>(extent_aux(e).children); children->list != nil;)
            change_parent(as<extent>(car_of(children->list)), nullptr);
    change_parent(e, nullptr);
    e->object = t;
}

// (delete-extent EXTENT)
// Remove EXTENT permanently from its buffer or string.
// It cannot be used afterwards.
static Lisp_Object delete_extent(Lisp_Object extent)
{
    check_extent(extent);
    if (!extent_destroyed_p(as<::extent>(extent)))
        destroy_extent(as<::extent>(extent));
    return nil;
}

void detach_extent_recording(extent* e)
{
    if (!extent_detached_p(e))
        undo_record_if_duplicable(e, false);
    detach_extent(e);
}

// (detach-extent EXTENT)
// Remove EXTENT from the text it covers.
// `set-extent-endpoints' can attach it again. Return EXTENT.
static Lisp_Object detach_extent_primitive(Lisp_Object extent)
{
    detach_extent_recording(extent_from_arg(extent));
    return extent;
}

// (set-extent-endpoints EXTENT START END &optional BUFFER-OR-STRING)
// Make EXTENT cover the text between START and END of BUFFER-OR-STRING.
// The default is the object that EXTENT belongs to, or else the current buffer.
// If START and END are nil, detach EXTENT. Return EXTENT.
static Lisp_Object set_extent_endpoints(Lisp_Object extent, Lisp_Object start, Lisp_Object end,
                                        Lisp_Object object)
{
    ::extent* e = extent_from_arg(extent);
    object = buffer_or_string_from_arg(object == nil ? e->object : object);
    if (start == nil && end == nil) {
        detach_extent_recording(e);
        return extent;
    }
    int from, to;
    text_range_from_args(object, start, end, &from, &to, position_whole_text);
    place_extent(e, from, to, object);
    return extent;
}

// ---- Finding extents

// (extent-in-region-p EXTENT &optional FROM TO FLAGS)
// Return t if `map-extents' with FROM, TO and FLAGS would visit EXTENT.
static Lisp_Object extent_in_region_p(Lisp_Object extent, Lisp_Object from, Lisp_Object to,
                                      Lisp_Object flags)
{
    const ::extent* e = extent_from_arg(extent, extent_need::attachment);
    int start, end;
    text_range_from_args(e->object, from, to, &start, &end,
                         position_whole_text | position_nil_is_bound);
    return box_bool(extent_in_region_test(e, start, end, map_extents_flags_from_arg(flags)));
}

struct mapping {
    Lisp_Object function, object, argument, property, value;
    int from, to, flags;
    const extent* after;
};

static mapping mapping_from_args(Lisp_Object function, Lisp_Object object, Lisp_Object from,
                                 Lisp_Object to, Lisp_Object argument, Lisp_Object flags,
                                 Lisp_Object property, Lisp_Object value)
{
    const extent* after = nullptr;
    if (is<extent>(object)) {
        after = extent_from_arg(object, extent_need::attachment);
        from = from == nil ? box_int(extent_start_pos(after)) : from;
        to = to == nil ? box_int(extent_end_pos(after)) : to;
        object = after->object;
    }
    object = buffer_or_string_from_arg(object);
    mapping map{function, object, argument, property, nil, 0, 0, 0, after};
    text_range_from_args(object, from, to, &map.from, &map.to,
                         position_whole_text | position_nil_is_bound);
    map.flags = map_extents_flags_from_arg(flags);
    check_symbol(property);
    map.value = value == nil ? nil : property_filter_value(property, value);
    return map;
}

// Calls the function of MAP, and then DONE, with each extent that MAP and WANTED select.
template <class Wanted, class Done>
static Lisp_Object run_mapping(mapping map, Wanted wanted, Done done)
{
    gc_protect guard(map.function, map.object, map.argument, map.property, map.value);
    Lisp_Object result = nil;
    map_extents(
        map.object, map.from, map.to, map.flags,
        [&](extent* e) {
            if (!wanted(e))
                return false;
            if (map.property != nil) {
                Lisp_Object value = extent_property_value(e, map.property, nil);
                if (map.value == nil ? value == nil : value != map.value)
                    return false;
            }
            result = call_lisp_2(map.function, to_lisp(e), map.argument);
            done(e);
            return result != nil;
        },
        map.after);
    return result;
}

// (map-extents FUNCTION &optional OBJECT FROM TO MAPARG FLAGS PROPERTY VALUE)
// Call FUNCTION with each extent that touches the text between FROM and TO of OBJECT.
// FUNCTION gets two arguments: the extent and MAPARG. Stop when it returns
// non-nil. Return its last value.
//
// OBJECT is a buffer or string; nil means the current buffer. If OBJECT is an
// extent, search its buffer or string, but visit only extents after it in the
// order of `next-extent'; FROM and TO default to the start and end of that
// extent.
//
// If PROPERTY is non-nil, visit only extents that have this property. If VALUE
// is non-nil too, visit only those whose PROPERTY has this value.
//
// FUNCTION may change the text and the extents. Extents that it adds are not
// visited.
//
// An extent includes its start or end position if text inserted there would
// become part of it; an empty extent always does. The range includes FROM but
// not TO, unless both are equal. FLAGS, a symbol or a list of symbols, change
// this:
//  end-closed                the range includes TO; t means the same.
//  start-open                the range does not include FROM.
//  all-extents-closed        extents include their start and end;
//  all-extents-open          they include neither;
//  all-extents-closed-open   they include only their start;
//  all-extents-open-closed   they include only their end.
//  start-in-region           visit only extents that start in the range;
//  end-in-region             only those that end in it;
//  start-and-end-in-region   only those that start and end in it;
//  start-or-end-in-region    only those that start or end in it.
//  negate-in-region          with one of the last four: visit only what it excludes.
static Lisp_Object map_extents_primitive(Lisp_Object function, Lisp_Object object, Lisp_Object from,
                                         Lisp_Object to, Lisp_Object argument, Lisp_Object flags,
                                         Lisp_Object property, Lisp_Object value)
{
    return run_mapping(
        mapping_from_args(function, object, from, to, argument, flags, property, value),
        [](extent*) { return true; }, [](extent*) {});
}

// (map-extent-children FUNCTION &optional OBJECT FROM TO MAPARG FLAGS PROPERTY VALUE)
// Like `map-extents', but skip extents that start before FROM, or inside the last visited one.
static Lisp_Object map_extent_children(Lisp_Object function, Lisp_Object object, Lisp_Object from,
                                       Lisp_Object to, Lisp_Object argument, Lisp_Object flags,
                                       Lisp_Object property, Lisp_Object value)
{
    mapping map = mapping_from_args(function, object, from, to, argument, flags, property, value);
    int limit = map.from, last_start = -1, last_end = -1;
    return run_mapping(
        map,
        [&](const extent* e) {
            int start = extent_start_pos(e);
            bool is_nested = start == last_start ? extent_end_pos(e) < last_end : start < last_end;
            return start >= limit && !is_nested;
        },
        [&](const extent* e) {
            limit = last_start = last_end = -1;
            if (!extent_detached_p(e) && !extent_destroyed_p(e)) {
                last_start = extent_start_pos(e);
                last_end = extent_end_pos(e);
            }
        });
}

static bool has_text_at(Lisp_Object object, int position, at_side side)
{
    int beginning = is_string(object) ? 0 : 1, end = text_absolute_end(object);
    return beginning + (side == at_side::before) <= position &&
           position <= end - (side == at_side::after);
}

// (extent-at POS &optional OBJECT PROPERTY BEFORE AT-FLAG)
// Return the innermost extent of OBJECT at POS, or nil.
// OBJECT is a buffer or string; nil means the current buffer. If PROPERTY is
// non-nil, consider only extents that have it. If BEFORE is an extent at POS,
// consider only those before it in the order of `next-extent'. If BEFORE is
// elsewhere in OBJECT, ignore it. AT-FLAG says which extents are at POS:
//   `after' (the default)  those that cover the character after POS
//   `before'               those that cover the character before POS
//   `at'                   those that cover POS, or start or end there
static Lisp_Object extent_at(Lisp_Object position, Lisp_Object object, Lisp_Object property,
                             Lisp_Object before, Lisp_Object at_flag)
{
    object = buffer_or_string_from_arg(object);
    int place = text_pos_from_arg(object, position, position_outside_is_minus_1);
    check_symbol(property);
    const extent* limit =
        before == nil ? nullptr : extent_from_arg(before, extent_need::attachment);
    if (limit && limit->object != object)
        signal_error_with_object("extent not in specified buffer or string", object);
    at_side side = at_side_from_arg(at_flag);
    if (!has_text_at(object, place, side))
        return nil;
    bool past_limit = false;
    return lisp_or_nil(innermost_extent_at(object, place, side, [&](extent* e) {
        past_limit = past_limit || e == limit;
        return !past_limit && (property == nil || extent_property_value(e, property, nil) != nil);
    }));
}

// ---- Highlighting

static void highlight(Lisp_Object extent, bool on)
{
    Lisp_Object target = on ? extent : nil;
    if (target == highlighted_extent_memo)
        return;
    Lisp_Object old = highlighted_extent_memo;
    highlighted_extent_memo = nil;
    if (extent_live_p(old) != nil)
        notify_extent_display_change(as<::extent>(old), false, false);
    if (target != nil && is<buffer>(as<::extent>(target)->object)) {
        notify_extent_display_change(as<::extent>(target), false, false);
        highlighted_extent_memo = target;
    }
}

// (force-highlight-extent EXTENT &optional HIGHLIGHT-P)
// If HIGHLIGHT-P is non-nil, show only EXTENT in its mouse face.
// If HIGHLIGHT-P or EXTENT is nil, show no extent in its mouse face.
static Lisp_Object force_highlight_extent(Lisp_Object extent, Lisp_Object highlight_p)
{
    if (extent != nil)
        extent_from_arg(extent, extent_need::attachment);
    highlight(extent, extent != nil && highlight_p != nil);
    return nil;
}

// (highlight-extent EXTENT &optional HIGHLIGHT-P)
// Like `force-highlight-extent', but do nothing if EXTENT has no mouse face.
static Lisp_Object highlight_extent(Lisp_Object extent, Lisp_Object highlight_p)
{
    if (is<::extent>(extent) && root_aux(as<::extent>(extent)).mouse_face == nil)
        return nil;
    return force_highlight_extent(extent, highlight_p);
}

constinit primitive extent_primitives[] = {
    {"extentp", extentp},
    {"extent-live-p", extent_live_p},
    {"extent-detached-p", is_extent_detached},
    {"extent-object", extent_object},
    {"extent-start-position", extent_start_position},
    {"extent-end-position", extent_end_position},
    {"extent-length", extent_length},
    {"next-extent", next_extent},
    {"previous-extent", previous_extent},
    {"next-extent-change", next_extent_change, required(1)},
    {"previous-extent-change", previous_extent_change, required(1)},
    {"extent-parent", extent_parent},
    {"extent-children", extent_children},
    {"set-extent-parent", set_extent_parent},
    {"make-extent", make_extent, required(2)},
    {"copy-extent", copy_extent, required(1)},
    {"delete-extent", delete_extent},
    {"detach-extent", detach_extent_primitive},
    {"set-extent-endpoints", set_extent_endpoints, required(3)},
    {"extent-in-region-p", extent_in_region_p, required(1)},
    {"map-extents", map_extents_primitive, required(1)},
    {"map-extent-children", map_extent_children, required(1)},
    {"extent-at", extent_at, required(1)},
    {"force-highlight-extent", force_highlight_extent, required(1)},
    {"highlight-extent", highlight_extent, required(1)},
};

void register_symbols_extents()
{
    define_extent_symbols();
    define_extent_map_symbols();
    define_primitives(extent_primitives);
    define_string_extent_primitives();
    define_extent_property_primitives();
    define_text_property_primitives();
}

constinit forwarded_variable extent_variables[] = {
    // The priority of the highlighted extent's mouse face.
    // See `set-extent-priority'.
    {"mouse-highlight-priority", mouse_highlight_priority},
};

void register_variables_extents()
{
    mouse_highlight_priority = 1000;
    highlighted_extent_memo = nil;
    register_static_root(&highlighted_extent_memo);
    define_forwarded_variables(extent_variables);
    define_text_property_variables();
    set_up_default_extent_properties();
}
