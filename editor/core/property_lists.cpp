// Property lists, and the properties of symbols, strings and records.

#include "core/property_lists.hpp"

#include "core/allocate.hpp"
#include "core/equality.hpp"
#include "core/lists.hpp"
#include "core/pure_space.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/value_stack.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "text/string_extents.hpp"

// ---- Walking property lists

static constinit struct {
    symbol_global list{"list"};
} symbols;

// Iterates over a property list and checks it. The hare moves at twice the speed of the tortoise, to detect
// circles. next() returns the place of the next property's cons, or null at the end or at invalid data.
class plist_walk {
    Lisp_Object* head;
    Lisp_Object* tortoise;
    Lisp_Object* hare;
    errb_mode mode;

    bool refuse(Lisp_Object error_symbol, Lisp_Object data, const char* message, Lisp_Object* cut)
    {
        if (mode == errb_mode::signal) {
            result = signal(error_symbol, data);
        } else if (mode == errb_mode::warn) {
            Lisp_Object list = *head;
            gc_protect guard(list);
            queue_warning(symbols.list, shared.warning,
                          list_of_two(string_from_zstring(message), list));
            *cut = nil;
        }
        bad = true;
        return false;
    }

    bool round(Lisp_Object* start)
    {
        if (*hare != nil) {
            if (!is_cons(*hare) || !is_cons(cdr_of(*hare)))
                return refuse(errors.malformed_property_list, list_of_two(*head, *hare),
                              "Malformed property list -- list has been truncated", hare);
            hare = &cdr_of(cdr_of(*hare));
        }
        tortoise = &cdr_of(*tortoise);
        if (*hare != nil && *tortoise == *hare)
            return refuse(errors.circular_property_list, list_of_one(*head),
                          "Circular property list -- list has been truncated", start);
        return true;
    }

public:
    bool bad = false;
    Lisp_Object result = unbound_marker; // a debugger's value, if the list is invalid

    plist_walk(Lisp_Object* head, errb_mode mode)
        : head(head), tortoise(head), hare(head), mode(mode)
    {
    }

    Lisp_Object* next()
    {
        if (*tortoise == nil)
            return nullptr;
        Lisp_Object* place = tortoise;
        return round(place) && round(place) ? place : nullptr;
    }
};

static bool same_property(Lisp_Object a, Lisp_Object b, bool lax)
{
    return a == b || (lax && equal_recursive(a, b, 0));
}

Lisp_Object plist_lookup(Lisp_Object* list, Lisp_Object property, bool lax, errb_mode mode)
{
    plist_walk walk(list, mode);
    while (Lisp_Object* place = walk.next())
        if (same_property(car_of(*place), property, lax))
            return car_of(cdr_of(*place));
    return walk.result;
}

void plist_store(Lisp_Object* list, Lisp_Object property, Lisp_Object value, bool lax,
                 errb_mode mode)
{
    plist_walk walk(list, mode);
    while (Lisp_Object* place = walk.next())
        if (same_property(car_of(*place), property, lax)) {
            car_of(cdr_of(*place)) = value;
            return;
        }
    if (!walk.bad)
        *list = prepend_two(property, value, *list);
}

bool plist_remove(Lisp_Object* list, Lisp_Object property, bool lax, errb_mode mode)
{
    plist_walk walk(list, mode);
    while (Lisp_Object* place = walk.next())
        if (same_property(car_of(*place), property, lax)) {
            *place = cdr_of(cdr_of(*place));
            return true;
        }
    return false;
}

static Lisp_Object* find_unchecked(Lisp_Object* list, Lisp_Object property)
{
    for (; is_cons(*list); list = &cdr_of(cdr_of(*list)))
        if (car_of(*list) == property)
            return list;
    return nullptr;
}

Lisp_Object plist_lookup_unchecked(Lisp_Object* list, Lisp_Object property)
{
    Lisp_Object* place = find_unchecked(list, property);
    return place ? car_of(cdr_of(*place)) : unbound_marker;
}

void plist_store_unchecked(Lisp_Object* list, Lisp_Object property, Lisp_Object value)
{
    if (Lisp_Object* place = find_unchecked(list, property))
        car_of(cdr_of(*place)) = value;
    else
        *list = prepend_two(property, value, *list);
}

bool plist_remove_unchecked(Lisp_Object* list, Lisp_Object property)
{
    Lisp_Object* place = find_unchecked(list, property);
    if (place)
        *place = cdr_of(cdr_of(*place));
    return place != nullptr;
}

// ---- Property-list primitives. The lax versions compare properties with `equal'

template <bool lax>
static Lisp_Object plist_get(Lisp_Object list, Lisp_Object property, Lisp_Object default_value)
{
    Lisp_Object value = plist_lookup(&list, property, lax, errb_mode::signal);
    return value == unbound_marker ? default_value : value;
}

template <bool lax>
static Lisp_Object plist_put(Lisp_Object list, Lisp_Object property, Lisp_Object value)
{
    plist_store(&list, property, value, lax, errb_mode::signal);
    return list;
}

template <bool lax> static Lisp_Object plist_remprop(Lisp_Object list, Lisp_Object property)
{
    plist_remove(&list, property, lax, errb_mode::signal);
    return list;
}

template <bool lax> static Lisp_Object plist_member(Lisp_Object list, Lisp_Object property)
{
    return box_bool(plist_lookup(&list, property, lax, errb_mode::signal) != unbound_marker);
}

// (valid-plist-p PLIST)
// Return t if PLIST is a valid property list.
// Never signal an error.
Lisp_Object valid_plist_p(Lisp_Object list)
{
    plist_walk walk(&list, errb_mode::quiet);
    while (walk.next()) {
    }
    return box_bool(!walk.bad);
}

// (check-valid-plist PLIST)
// Signal an error if PLIST is not a valid property list.
// Return nil.
Lisp_Object check_valid_plist(Lisp_Object list)
{
    for (;;) {
        plist_walk walk(&list, errb_mode::signal);
        while (walk.next()) {
        }
        if (!walk.bad)
            return nil;
    }
}

template <bool lax>
static Lisp_Object canonicalize(Lisp_Object list, Lisp_Object nil_means_not_present)
{
    check_valid_plist(list);
    for (Lisp_Object pair = list; pair != nil;) {
        Lisp_Object rest = cdr_of(pair);
        check_cons(rest);
        if (nil_means_not_present != nil && pair == list && car_of(rest) == nil) {
            pair = list = cdr_of(rest);
            continue;
        }
        while (plist_remove(&cdr_of(rest), car_of(pair), lax, errb_mode::signal)) {
        }
        pair = cdr_of(rest);
    }
    return list;
}

Lisp_Object canonicalize_lax_plist(Lisp_Object list, Lisp_Object nil_means_not_present)
{
    return canonicalize<true>(list, nil_means_not_present);
}

// (destructive-alist-to-plist ALIST)
// Convert ALIST, ((PROPERTY . VALUE) ...), to a property list, reusing its conses.
// Return that list.
Lisp_Object destructive_alist_to_plist(Lisp_Object alist)
{
    Lisp_Object tail = alist, element = nil, next = nil;
    // If an element is not a cons, the debugger may run, and garbage may be collected.
    gc_protect guard(alist, tail, element, next);
    while (tail != nil) {
        element = car(tail);
        next = cdr(tail);
        setcar(tail, car(element));
        setcar(element, cdr(element));
        setcdr(element, next);
        setcdr(tail, element);
        tail = next;
    }
    return alist;
}

bool property_lists_differ(Lisp_Object a, Lisp_Object b, bool nil_means_not_present, bool lax,
                           int depth)
{
    if (a == nil && b == nil)
        return false;
    check_valid_plist(a);
    check_valid_plist(b);
    auto present = [&](Lisp_Object pair) {
        return !nil_means_not_present || car_of(cdr_of(pair)) != nil;
    };
    auto next = [](Lisp_Object pair) { return cdr_of(cdr_of(pair)); };
    auto same_key = [&](Lisp_Object x, Lisp_Object y) {
        return x == y || (lax && equal_recursive(x, y, depth < 0 ? 0 : depth));
    };
    auto same_value = [&](Lisp_Object x, Lisp_Object y) {
        return x == y || (depth >= 0 && equal_recursive(x, y, depth));
    };
    // The pairs of A, and whether each was found in B.
    value_stack_scope scope;
    int count = 0;
    for (Lisp_Object pair = a; pair != nil; pair = next(pair))
        count += present(pair);
    Lisp_Object* pairs = value_stack_take(count);
    Lisp_Object* seen = value_stack_take(count);
    int i = 0;
    for (Lisp_Object pair = a; pair != nil; pair = next(pair))
        if (present(pair))
            pairs[i++] = pair;

    for (Lisp_Object pair = b; pair != nil; pair = next(pair)) {
        if (!present(pair))
            continue;
        for (i = 0; i < count && !same_key(car_of(pairs[i]), car_of(pair)); ++i) {
        }
        if (i == count || !same_value(car_of(cdr_of(pairs[i])), car_of(cdr_of(pair))))
            return true;
        seen[i] = t;
    }
    for (i = 0; i < count; ++i)
        if (seen[i] == nil)
            return true;
    return false;
}

template <bool lax, int depth>
static Lisp_Object plists_same(Lisp_Object a, Lisp_Object b, Lisp_Object nil_means_not_present)
{
    return box_bool(!property_lists_differ(a, b, nil_means_not_present != nil, lax, depth));
}

// ---- Properties of objects

static Lisp_Object* plist_place(Lisp_Object object)
{
    if (is_symbol(object))
        return &as_symbol(object).plist;
    if (!is_string(object))
        return nullptr;
    Lisp_Object* place = &as_string(object).plist;
    if (is_cons(*place) && is_extent_info(car_of(*place)))
        place = &cdr_of(*place);
    if (is_cons(*place) && is_integer(car_of(*place)))
        place = &cdr_of(*place);
    return place;
}

static const record_type* type_of_record(Lisp_Object object)
{
    static constinit record_type none;
    return is_record(object) ? static_cast<const record_type*>(object.address<record_head>()->type)
                             : &none;
}

// (get OBJECT PROPERTY &optional DEFAULT)
// Return the value of OBJECT's PROPERTY, or DEFAULT if it has none.
// OBJECT is a symbol, a string, or another object that has properties.
Lisp_Object get(Lisp_Object object, Lisp_Object property, Lisp_Object default_value)
{
    Lisp_Object value;
    if (Lisp_Object* place = plist_place(object))
        value = plist_lookup(place, property, false, errb_mode::signal);
    else if (auto getprop = type_of_record(object)->getprop_method)
        value = getprop(object, property);
    else
        signal_error_with_object("Object type has no properties", object);
    return value == unbound_marker ? default_value : value;
}

static void check_property_change(Lisp_Object object, Lisp_Object property)
{
    check_symbol(property);
    if (is_pure_object(object))
        signal_read_only_object();
}

// (put OBJECT PROPERTY VALUE)
// Set OBJECT's PROPERTY to VALUE.
// Return VALUE.
Lisp_Object put(Lisp_Object object, Lisp_Object property, Lisp_Object value)
{
    check_property_change(object, property);
    if (Lisp_Object* place = plist_place(object)) {
        plist_store(place, property, value, false, errb_mode::signal);
    } else if (auto putprop = type_of_record(object)->putprop_method) {
        if (!putprop(object, property, value))
            signal_error_with_object("Can't set property on object", property);
    } else {
        signal_error_with_object("Object type has no settable properties", object);
    }
    return value;
}

void put_with_purecopy(Lisp_Object object, Lisp_Object property, Lisp_Object value)
{
    put(object, property, purecopy(value));
}

// (remprop OBJECT PROPERTY)
// Remove OBJECT's PROPERTY.
// Return t if it had one.
Lisp_Object remprop(Lisp_Object object, Lisp_Object property)
{
    check_property_change(object, property);
    if (Lisp_Object* place = plist_place(object))
        return box_bool(plist_remove(place, property, false, errb_mode::signal));
    if (auto remove = type_of_record(object)->remprop_method)
        return box_bool(remove(object, property));
    signal_error_with_object("Object type has no removable properties", object);
}

// (object-plist OBJECT)
// Return the property list of OBJECT.
Lisp_Object object_plist(Lisp_Object object)
{
    if (Lisp_Object* place = plist_place(object))
        return *place;
    if (auto plist = type_of_record(object)->plist_method)
        return plist(object);
    signal_error_with_object("Object type has no properties", object);
}

constinit primitive property_list_primitives[] = {
    // (plists-eq A B &optional NIL-MEANS-NOT-PRESENT)
    // Return t if the property lists A and B have the same properties with the same values, in any order.
    // If NIL-MEANS-NOT-PRESENT is non-nil, ignore properties whose value is nil.
    {"plists-eq", plists_same<false, -1>, required(2)},
    // (plists-equal A B &optional NIL-MEANS-NOT-PRESENT)
    // Like `plists-eq', but values are compared with `equal'.
    {"plists-equal", plists_same<false, 1>, required(2)},
    // (lax-plists-eq A B &optional NIL-MEANS-NOT-PRESENT)
    // Like `plists-eq', but properties are compared with `equal'.
    {"lax-plists-eq", plists_same<true, -1>, required(2)},
    // (lax-plists-equal A B &optional NIL-MEANS-NOT-PRESENT)
    // Like `plists-eq', but properties and values are compared with `equal'.
    {"lax-plists-equal", plists_same<true, 1>, required(2)},
    // (plist-get PLIST PROPERTY &optional DEFAULT)
    // Return the value of PROPERTY in PLIST, or DEFAULT if there is none.
    {"plist-get", plist_get<false>, required(2)},
    // (plist-put PLIST PROPERTY VALUE)
    // Set PROPERTY to VALUE in PLIST, and return the resulting list.
    // If PLIST has PROPERTY, PLIST itself is changed. If not, PROPERTY and VALUE are added in front of it.
    {"plist-put", plist_put<false>},
    // (plist-remprop PLIST PROPERTY)
    // Remove PROPERTY from PLIST, and return the resulting list.
    // PLIST itself is changed, unless PROPERTY is the first in it.
    {"plist-remprop", plist_remprop<false>},
    // (plist-member PLIST PROPERTY)
    // Return t if PLIST has PROPERTY.
    {"plist-member", plist_member<false>},
    {"check-valid-plist", check_valid_plist},
    {"valid-plist-p", valid_plist_p},
    // (canonicalize-plist PLIST &optional NIL-MEANS-NOT-PRESENT)
    // Remove repeated properties from PLIST, which is changed; the first of each stays.
    // If NIL-MEANS-NOT-PRESENT is non-nil, begin by removing properties from the start of PLIST
    // until one has a non-nil value.
    // Return the resulting list.
    {"canonicalize-plist", canonicalize<false>, required(1)},
    // (lax-plist-get PLIST PROPERTY &optional DEFAULT)
    // Like `plist-get', but properties are compared with `equal'.
    {"lax-plist-get", plist_get<true>, required(2)},
    // (lax-plist-put PLIST PROPERTY VALUE)
    // Like `plist-put', but properties are compared with `equal'.
    {"lax-plist-put", plist_put<true>},
    // (lax-plist-remprop PLIST PROPERTY)
    // Like `plist-remprop', but properties are compared with `equal'.
    {"lax-plist-remprop", plist_remprop<true>},
    // (lax-plist-member PLIST PROPERTY)
    // Like `plist-member', but properties are compared with `equal'.
    {"lax-plist-member", plist_member<true>},
    // (canonicalize-lax-plist PLIST &optional NIL-MEANS-NOT-PRESENT)
    // Like `canonicalize-plist', but properties are compared with `equal'.
    {"canonicalize-lax-plist", canonicalize<true>, required(1)},
    {"destructive-alist-to-plist", destructive_alist_to_plist},
    {"get", get, required(2)},
    {"put", put},
    {"remprop", remprop},
    {"object-plist", object_plist},
};

void define_property_list_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(property_list_primitives);
}
