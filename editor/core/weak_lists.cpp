#include "core/weak_lists.hpp"

#include "core/allocate.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/pure_space.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "lisp/printer.hpp"

static Lisp_Object all_weak_lists; // linked by `next'; ends with nil

static Lisp_Object kind_symbol(weak_list_kind kind)
{
    const symbol_global* const names[] = {&shared.simple, &shared.assoc, &shared.key_assoc,
                                          &shared.value_assoc};
    return *names[int(kind)];
}

// ---- The record type

static Lisp_Object weak_list_mark(Lisp_Object, mark_function)
{
    return nil;
}

static void weak_list_print(Lisp_Object x, Lisp_Object target, bool escape)
{
    if (print_readably)
        signal_error_formatted("printing unreadable object #<weak-list>");
    print_c_text("#<weak-list ", target);
    print_object(kind_symbol(as<weak_list>(x)->kind), target, false);
    print_c_text(" ", target);
    print_object(as<weak_list>(x)->list, target, escape);
    print_c_text(">", target);
}

static bool weak_list_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    return as<weak_list>(a)->kind == as<weak_list>(b)->kind &&
           equal_recursive(as<weak_list>(a)->list, as<weak_list>(b)->list, depth + 1);
}

static uint32_t weak_list_hash(Lisp_Object x, int depth)
{
    return uint32_t(as<weak_list>(x)->kind) * 65599 +
           hash_object_for_equal(as<weak_list>(x)->list, depth + 1);
}

constinit record_type_pair weak_list::type{{.type_name = "weak-list",
                                            .mark_method = weak_list_mark,
                                            .print_method = weak_list_print,
                                            .equal_method = weak_list_equal,
                                            .hash_method = weak_list_hash,
                                            .fixed_size = sizeof(weak_list)}};

Lisp_Object new_weak_list(weak_list_kind kind)
{
    weak_list* record = new_lcrecord_of<weak_list>();
    record->list = nil;
    record->kind = kind;
    record->next = all_weak_lists;
    return all_weak_lists = to_lisp(record);
}

// ---- The collector's passes

static bool element_stays(weak_list_kind kind, Lisp_Object element, bool (*is_marked)(Lisp_Object))
{
    if (kind == weak_list_kind::simple)
        return is_marked(element);
    if (!is_cons(element))
        return true;
    bool key = is_marked({car_of(element).word & ~mark_bit}), value = is_marked(cdr_of(element));
    switch (kind) {
    case weak_list_kind::assoc:
        return key && value;
    case weak_list_kind::key_assoc:
        return key;
    default:
        return value;
    }
}

// The collector repeats this until nothing new is marked, because each marked object may keep others.
bool weak_lists_mark_reachable(bool (*is_marked)(Lisp_Object), mark_function mark)
{
    bool marked_any = false;
    for (Lisp_Object x = all_weak_lists; x != nil; x = as<weak_list>(x)->next) {
        if (!is_marked(x))
            continue;
        const weak_list& list = *as<weak_list>(x);
        Lisp_Object cell = list.list;
        for (int left = unbox_int(safe_length(cell)); left > 0; --left, cell = cdr_of(cell)) {
            Lisp_Object element = car_of(cell);
            if (is_marked(cell) || !element_stays(list.kind, element, is_marked))
                continue;
            if (!is_marked(element))
                mark(element);
            // Mark only this cons: mark() would also mark the rest of the list.
            car_of(cell).word |= mark_bit;
            marked_any = true;
        }
        if (!is_cons(cell) && !is_marked(cell)) {
            mark(cell);
            marked_any = true;
        }
    }
    return marked_any;
}

static void prune(weak_list& list, bool (*is_marked)(Lisp_Object))
{
    Lisp_Object* link = &list.list;
    // Go round a circular list twice. Its last cons points to its first one: if the first round removes that,
    // the second round corrects the link.
    for (int left = 2 * unbox_int(safe_length(*link)); left > 0 && is_cons(*link); --left)
        if (is_marked(*link))
            link = &cdr_of(*link);
        else
            *link = cdr_of(*link);
    if (is_cons(*link) && !is_marked(*link)) // nothing remains of the circle
        *link = nil;
}

void weak_lists_prune(bool (*is_marked)(Lisp_Object))
{
    for (Lisp_Object* link = &all_weak_lists; *link != nil;) {
        weak_list& list = *as<weak_list>(*link);
        if (!is_marked(*link)) {
            *link = list.next;
            continue;
        }
        prune(list, is_marked);
        link = &list.next;
    }
}

// ---- Primitives

static weak_list* weak_list_argument(Lisp_Object x)
{
    if (!is<weak_list>(x))
        signal_wrong_type(predicates.weak_list_p, x);
    return as<weak_list>(x);
}

// (weak-list-p OBJECT)
// Return t if OBJECT is a weak list.
static Lisp_Object weak_list_p(Lisp_Object x)
{
    return box_bool(is<weak_list>(x));
}

// (make-weak-list &optional TYPE)
// Return a new weak list.
// It loses elements to which nothing else refers. TYPE is `simple' (the
// default), or for elements that are conses: `assoc' (an element is removed
// when its car or its cdr is unreferenced), `key-assoc' (when its car is) or
// `value-assoc' (when its cdr is).
static Lisp_Object make_weak_list(Lisp_Object type)
{
    if (type == nil)
        return new_weak_list(weak_list_kind::simple);
    check_symbol(type);
    for (int kind = 0; kind < 4; ++kind)
        if (type == kind_symbol(weak_list_kind(kind)))
            return new_weak_list(weak_list_kind(kind));
    signal_error_with_object("Invalid weak list type", type);
}

// (weak-list-type WEAK)
// Return the type of the weak list WEAK.
static Lisp_Object weak_list_type(Lisp_Object x)
{
    return kind_symbol(weak_list_argument(x)->kind);
}

// (weak-list-list WEAK)
// Return the list that the weak list WEAK holds.
static Lisp_Object weak_list_list(Lisp_Object x)
{
    return weak_list_argument(x)->list;
}

// (set-weak-list-list WEAK NEW-LIST)
// Make the weak list WEAK hold NEW-LIST.
// Return NEW-LIST.
static Lisp_Object set_weak_list_list(Lisp_Object x, Lisp_Object list)
{
    return weak_list_argument(x)->list = list;
}

constinit primitive weak_list_primitives[] = {
    {"weak-list-p", weak_list_p},
    {"make-weak-list", make_weak_list, required(0)},
    {"weak-list-type", weak_list_type},
    {"weak-list-list", weak_list_list},
    {"set-weak-list-list", set_weak_list_list},
};

void define_weak_list_primitives()
{
    define_primitives(weak_list_primitives);
}
void register_variables_data()
{
    all_weak_lists = nil;
}
