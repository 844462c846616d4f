// Text properties are implemented with extents. One extent covers each run of text with the same value of a
// property. For example, if the text property `invisible' of a run is t, the extent has the
// property `text-prop' with the value `invisible', and the property `invisible' with the value t.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "text/buffer.hpp"
#include "text/extent.hpp"
#include "text/extent_fragment.hpp"
#include "text/extent_map.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"

#include <algorithm>

static Lisp_Object default_text_properties;

static constinit struct {
    symbol_global text_prop{"text-prop"}, start_open{"start-open"}, end_closed{"end-closed"},
        start_closed{"start-closed"}, end_open{"end-open"}, paste_function{"paste-function"},
        paste{"text-prop-extent-paste-function"}, invisible{"invisible"};
} symbols;

static bool is_run(const extent* e)
{
    return extent_root_plist_get(e, symbols.text_prop) != nil;
}
static bool is_run_of(const extent* e, Lisp_Object property)
{
    return property != nil && extent_root_plist_get(e, symbols.text_prop) == property;
}

// `start-closed' and `end-open' are stored as the opposite property. Returns true if PROPERTY was one of them.
static bool replace_by_opposite(Lisp_Object* property)
{
    if (*property == symbols.start_closed)
        *property = symbols.start_open;
    else if (*property == symbols.end_open)
        *property = symbols.end_closed;
    else
        return false;
    return true;
}

// ---- Reading properties

static Lisp_Object text_property_at(Lisp_Object object, int position, Lisp_Object property,
                                    at_side side = at_side::after)
{
    extent* e = innermost_extent_at(object, position, side,
                                    [=](const extent* e) { return is_run_of(e, property); });
    return e ? extent_property_value(e, property, nil) : nil;
}

// The value of PROPERTY from the innermost extent that has it, or nil.
static Lisp_Object extent_property_at(Lisp_Object object, int position, Lisp_Object property,
                                      at_side side = at_side::after)
{
    Lisp_Object value = nil;
    innermost_extent_at(object, position, side, [&](extent* e) {
        Lisp_Object own = extent_property_value(e, property, nil);
        if (own != nil)
            value = own;
        return false;
    });
    return value;
}

static Lisp_Object char_property_at(Lisp_Object object, int position, Lisp_Object property,
                                    at_side side)
{
    Lisp_Object value = extent_property_at(object, position, property, side);
    if (value != nil || default_text_properties == nil)
        return value;
    value = plist_lookup(&default_text_properties, property, false, errb_mode::signal);
    return value == unbound_marker ? nil : value;
}

static Lisp_Object look_up(Lisp_Object position, Lisp_Object property, Lisp_Object object,
                           Lisp_Object at_flag,
                           Lisp_Object (*property_at)(Lisp_Object, int, Lisp_Object, at_side))
{
    object = buffer_or_string_from_arg(object);
    int place = text_pos_from_arg(object, position, position_outside_is_minus_1);
    check_symbol(property);
    bool opposite = replace_by_opposite(&property);
    at_side side = at_side_from_arg(at_flag);
    Lisp_Object value = place < 0 ? nil : property_at(object, place, property, side);
    return opposite ? box_bool(value == nil) : value;
}

// (get-text-property POS PROP &optional OBJECT AT-FLAG)
// Return the value of the text property PROP at POS in OBJECT.
// OBJECT is a buffer or string; nil means the current buffer. Ignore extents
// that were not created by `put-text-property' or similar functions. For
// AT-FLAG, see `extent-at'.
static Lisp_Object get_text_property(Lisp_Object position, Lisp_Object property, Lisp_Object object,
                                     Lisp_Object at_flag)
{
    return look_up(position, property, object, at_flag, text_property_at);
}

// (get-char-property POS PROP &optional OBJECT AT-FLAG)
// Return the value of PROP at POS in OBJECT, from the innermost extent that has it.
// If there is none, use `default-text-properties'. For OBJECT and AT-FLAG, see
// `get-text-property'.
static Lisp_Object get_char_property(Lisp_Object position, Lisp_Object property, Lisp_Object object,
                                     Lisp_Object at_flag)
{
    return look_up(position, property, object, at_flag, char_property_at);
}

bool is_hidden_at(const buffer* b, int position)
{
    return innermost_extent_at(to_lisp(b), position, at_side::after, [&](extent* e) {
        Lisp_Object value = extent_property_value(e, symbols.invisible, nil);
        return value != nil && is_hidden(value, b->invisibility_spec);
    });
}

// (text-hidden-p POSITION)
// Return t if the character at POSITION has a property `invisible' that hides it.
static Lisp_Object text_hidden_p(Lisp_Object position)
{
    int place = text_pos_from_arg(current_buffer(), position, position_outside_is_minus_1);
    return box_bool(place >= 0 && is_hidden_at(current_buffer_record, place));
}

// ---- Changing properties

// Whether text inserted at START stays outside the run that begins there.
static bool opens_at_start(Lisp_Object object, int start)
{
    return text_property_at(object, start, symbols.start_open) != nil;
}
// Whether text inserted at END stays outside the run that ends there.
static bool opens_at_end(Lisp_Object object, int end)
{
    return text_property_at(object, end - 1, symbols.end_closed) == nil;
}

static bool is_start_open(const extent* e)
{
    return extent_root_ancestor(e)->flags.start_open;
}
static bool is_end_open(const extent* e)
{
    return extent_root_ancestor(e)->flags.end_open;
}

struct run_change {
    Lisp_Object object;
    int start, end;
    Lisp_Object property, value;
    extent* run; // covers the range and has the value; null: none yet
    bool changed;
};

static void place_run(run_change& change, extent* e, int start, int end)
{
    place_extent(e, start, end, change.object);
    change.changed = true;
}

static void choose_run(run_change& change, extent* e)
{
    change.run = e;
    int start = extent_start_pos(e), end = extent_end_pos(e);
    if (start <= change.start && end >= change.end)
        return;
    bool start_open =
        start > change.start ? opens_at_start(change.object, change.start) : is_start_open(e);
    bool end_open = end < change.end ? opens_at_end(change.object, change.end) : is_end_open(e);
    place_run(change, e, std::min(start, change.start), std::max(end, change.end));
    store_extent_openness(e, start_open, end_open);
}

static void join_run(run_change& change, extent* e)
{
    extent* run = change.run;
    int start = extent_start_pos(e), end = extent_end_pos(e);
    int run_start = extent_start_pos(run), run_end = extent_end_pos(run);
    bool start_open = is_start_open(start < run_start ? e : run);
    bool end_open = is_end_open(end > run_end ? e : run);
    detach_extent(e);
    place_run(change, run, std::min(start, run_start), std::max(end, run_end));
    store_extent_openness(run, start_open, end_open);
}

// Removes the range from E. If text remains on both sides, a copy of E covers the part after the range.
static void cut_back(run_change& change, extent* e)
{
    int start = extent_start_pos(e), end = extent_end_pos(e);
    if (end == change.start || start == change.end)
        return;
    bool left = start < change.start;
    bool right = end > change.end;
    if (!left && !right) {
        detach_extent(e);
        change.changed = true;
        return;
    }
    extent* rest = e;
    if (left && right)
        rest = copy_extent_internal(e, change.end, end, change.object);
    else if (right)
        place_run(change, e, change.end, end);
    if (right)
        store_extent_openness(rest, opens_at_start(change.object, change.end), is_end_open(rest));
    if (left) {
        place_run(change, e, start, change.start);
        store_extent_openness(e, is_start_open(e), opens_at_end(change.object, change.start));
    }
}

// Makes an extent that is not attached to the text yet. Call this before any text property is changed: it
// signals an error if the value is not valid for the property.
static extent* new_run(const run_change& change, bool duplicable)
{
    extent* e = as<extent>(new_extent_record());
    e->object = change.object;
    store_extent_property(e, symbols.text_prop, change.property);
    store_extent_property(e, change.property, change.value);
    if (duplicable) {
        e->flags.duplicable = 1;
        store_extent_property(e, symbols.paste_function, symbols.paste);
    }
    return e;
}

static void attach_run(run_change& change, extent* e)
{
    change.changed = true;
    if (extent_destroyed_p(e))
        return; // the property was `destroyed'
    e->flags.start_open = opens_at_start(change.object, change.start);
    e->flags.end_open = opens_at_end(change.object, change.end);
    attach_extent(e, change.start, change.end);
}

// The property `start-open' applies to all runs that start in the range, `end-closed' to all that end in it.
static void change_openness_of_runs(const run_change& change)
{
    map_extents(change.object, change.start, change.end, map_end_closed | map_all_extents_closed,
                [&](extent* e) {
                    if (!is_run(e))
                        return false;
                    int start = extent_start_pos(e), end = extent_end_pos(e);
                    if (change.property == symbols.start_open) {
                        if (change.start <= start && start < change.end)
                            store_extent_openness(e, change.value != nil, is_end_open(e));
                    } else if (change.start < end && end <= change.end) {
                        store_extent_openness(e, is_start_open(e), change.value == nil);
                    }
                    return false;
                });
}

// Makes one run from START to END with VALUE for PROPERTY, joined with neighbours that have the same value.
// If VALUE is nil, removes the property. Returns whether anything changed.
static bool put_text_property_internal(int start, int end, Lisp_Object object, Lisp_Object property,
                                       Lisp_Object value, bool duplicable)
{
    if (start == end)
        return false;
    if (replace_by_opposite(&property))
        value = box_bool(value == nil);
    run_change change{object,  start, end, property, property_filter_value(property, value),
                      nullptr, false};
    extent* fresh = change.value == nil ? nullptr : new_run(change, duplicable);
    map_extents(object, start, end, map_all_extents_closed | map_end_closed, [&](extent* e) {
        if (!is_run_of(e, property))
            return false;
        if (change.value == nil || extent_property_value(e, property, nil) != change.value)
            cut_back(change, e);
        else if (!change.run)
            choose_run(change, e);
        else
            join_run(change, e);
        return false;
    });
    if (fresh && !change.run)
        attach_run(change, fresh);
    if (property == symbols.start_open || property == symbols.end_closed)
        change_openness_of_runs(change);
    return change.changed;
}

bool paste_text_property(extent* e, int start, int end, Lisp_Object object)
{
    Lisp_Object property = extent_root_plist_get(e, symbols.text_prop);
    if (property == nil)
        return false;
    put_text_property_internal(start, end, object, property,
                               extent_property_value(e, property, nil), true);
    return true;
}

void drop_inherited_text_properties(Lisp_Object buffer, int position, int length,
                                    Lisp_Object string, int offset)
{
    map_extents(buffer, position, position + length, map_all_extents_open, [=](extent* e) {
        Lisp_Object property = extent_root_plist_get(e, symbols.text_prop);
        if (property == nil || !extent_root_ancestor(e)->flags.duplicable)
            return false;
        Lisp_Object value = extent_property_value(e, property, nil);
        bool is_own = false;
        map_extents(string, offset, offset + length, map_all_extents_open, [&](extent* own) {
            return is_own = is_run_of(own, property) && own->start <= offset &&
                            own->end >= offset + length &&
                            extent_property_value(own, property, nil) == value;
        });
        if (!is_own)
            put_text_property_internal(position, position + length, buffer, property, nil, true);
        return false;
    });
}

struct text_range {
    Lisp_Object object;
    int start, end;

    text_range(Lisp_Object from, Lisp_Object to, Lisp_Object where)
        : object(buffer_or_string_from_arg(where))
    {
        text_range_from_args(object, from, to, &start, &end, 0);
    }
};

static Lisp_Object put_property(Lisp_Object start, Lisp_Object end, Lisp_Object property,
                                Lisp_Object value, Lisp_Object object, bool duplicable)
{
    text_range range(start, end, object);
    check_symbol(property);
    put_text_property_internal(range.start, range.end, range.object, property, value, duplicable);
    return property;
}

// (put-text-property START END PROP VALUE &optional OBJECT)
// Set the text property PROP of the text between START and END of OBJECT to VALUE.
// If VALUE is nil, remove the property. OBJECT is a buffer or string; nil means
// the current buffer. Return PROP. Properties with a meaning for extents (see
// `set-extent-property') have it for text too. Text properties are copied with
// the text.
static Lisp_Object put_text_property(Lisp_Object start, Lisp_Object end, Lisp_Object property,
                                     Lisp_Object value, Lisp_Object object)
{
    return put_property(start, end, property, value, object, true);
}

// (put-nonduplicable-text-property START END PROP VALUE &optional OBJECT)
// Like `put-text-property', but the property is not copied with the text.
static Lisp_Object put_nonduplicable_text_property(Lisp_Object start, Lisp_Object end,
                                                   Lisp_Object property, Lisp_Object value,
                                                   Lisp_Object object)
{
    return put_property(start, end, property, value, object, false);
}

enum class plist_use { values, names_only };

static Lisp_Object put_properties(Lisp_Object start, Lisp_Object end, Lisp_Object properties,
                                  Lisp_Object object, plist_use use, bool duplicable)
{
    text_range range(start, end, object);
    check_list(properties);
    bool changed = false;
    while (is_cons(properties)) {
        quit_check(); // the list may be circular
        Lisp_Object property = car_of(properties), rest = cdr_of(properties);
        check_symbol(property);
        Lisp_Object value = use == plist_use::values && is_cons(rest) ? car_of(rest) : nil;
        changed |= put_text_property_internal(range.start, range.end, range.object, property, value,
                                              duplicable);
        properties = is_cons(rest) ? cdr_of(rest) : nil;
    }
    return box_bool(changed);
}

// (add-text-properties START END PROPS &optional OBJECT)
// Set each text property in the property list PROPS for the text between START and END of OBJECT.
// For OBJECT, see `put-text-property'. Return t if anything changed.
static Lisp_Object add_text_properties(Lisp_Object start, Lisp_Object end, Lisp_Object properties,
                                       Lisp_Object object)
{
    return put_properties(start, end, properties, object, plist_use::values, true);
}

// (add-nonduplicable-text-properties START END PROPS &optional OBJECT)
// Like `add-text-properties', but the properties are not copied with the text.
static Lisp_Object add_nonduplicable_text_properties(Lisp_Object start, Lisp_Object end,
                                                     Lisp_Object properties, Lisp_Object object)
{
    return put_properties(start, end, properties, object, plist_use::values, false);
}

// (remove-text-properties START END PROPS &optional OBJECT)
// Remove text properties from the text between START and END of OBJECT.
// The property list PROPS names them; its values are ignored. For OBJECT, see
// `put-text-property'. Return t if anything changed.
static Lisp_Object remove_text_properties(Lisp_Object start, Lisp_Object end,
                                          Lisp_Object properties, Lisp_Object object)
{
    return put_properties(start, end, properties, object, plist_use::names_only, true);
}

// (text-prop-extent-paste-function EXTENT FROM TO)
// The `paste-function' of text properties.
// It gives the text between FROM and TO the text property of EXTENT, merging it
// with adjacent runs. It returns nil, so that EXTENT itself is not copied.
static Lisp_Object text_prop_extent_paste_function(Lisp_Object extent, Lisp_Object from,
                                                   Lisp_Object to)
{
    text_range range(from, to, nil);
    if (!paste_text_property(extent_from_arg(extent), range.start, range.end, range.object))
        signal_error_with_object("internal error: no text-prop", extent);
    return nil;
}

// ---- Positions where a property changes

// (next-single-property-change POS PROP &optional OBJECT LIMIT)
// Return the next position after POS where the value of PROP in OBJECT changes.
// OBJECT is a buffer or string; nil means the current buffer. If there is no
// change before LIMIT, return LIMIT; if LIMIT is nil and there is no change
// before the end, return nil.
static Lisp_Object next_single_property_change(Lisp_Object position, Lisp_Object property,
                                               Lisp_Object object, Lisp_Object limit)
{
    object = buffer_or_string_from_arg(object);
    int place = text_pos_from_arg(object, position, 0);
    int end = limit == nil ? text_end(object) : text_pos_from_arg(object, limit, 0);
    check_symbol(property);
    Lisp_Object value = extent_property_at(object, place, property);
    while ((place = extent_next_change(object, place, true)) < end)
        if (extent_property_at(object, place, property) != value)
            return box_int(place);
    return limit;
}

// (previous-single-property-change POS PROP &optional OBJECT LIMIT)
// Return the last position before POS where the value of PROP changes.
// It is between two characters with different values. For OBJECT and LIMIT, see
// `next-single-property-change'.
static Lisp_Object previous_single_property_change(Lisp_Object position, Lisp_Object property,
                                                   Lisp_Object object, Lisp_Object limit)
{
    object = buffer_or_string_from_arg(object);
    int place = text_pos_from_arg(object, position, 0);
    int start = limit == nil ? text_start(object) : text_pos_from_arg(object, limit, 0);
    check_symbol(property);
    Lisp_Object value = extent_property_at(object, place, property, at_side::before);
    while ((place = extent_previous_change(object, place, true)) > start)
        if (extent_property_at(object, place, property, at_side::before) != value)
            return box_int(place);
    return limit;
}

constinit primitive text_property_primitives[] = {
    {"get-text-property", get_text_property, required(2)},
    {"get-char-property", get_char_property, required(2)},
    {"text-hidden-p", text_hidden_p},
    {"put-text-property", put_text_property, required(4)},
    {"put-nonduplicable-text-property", put_nonduplicable_text_property, required(4)},
    {"add-text-properties", add_text_properties, required(3)},
    {"add-nonduplicable-text-properties", add_nonduplicable_text_properties, required(3)},
    {"remove-text-properties", remove_text_properties, required(3)},
    {"text-prop-extent-paste-function", text_prop_extent_paste_function},
    {"next-single-property-change", next_single_property_change, required(2)},
    {"previous-single-property-change", previous_single_property_change, required(2)},
};

void define_text_property_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(text_property_primitives);
}

constinit forwarded_variable text_property_variables[] = {
    // A property list with values for properties that no extent sets.
    // Only `get-char-property' uses it.
    {"default-text-properties", default_text_properties},
};

void define_text_property_variables()
{
    default_text_properties = nil;
    define_forwarded_variables(text_property_variables);
}
