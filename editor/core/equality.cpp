#include "core/equality.hpp"

#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"

// ---- equal

constexpr int deepest_equal = 200;

bool equal_recursive(Lisp_Object a, Lisp_Object b, int depth)
{
    if (depth > deepest_equal)
        signal_error_formatted("Stack overflow in equal");
    for (;;) {
        quit_check();
        if (a == b)
            return true;
        if (a.tag() != b.tag())
            return false;
        switch (a.tag()) {
        case lisp_tag::cons:
            if (!equal_recursive(car_of(a), car_of(b), depth + 1))
                return false;
            a = cdr_of(a);
            b = cdr_of(b);
            continue;
        case lisp_tag::vector: {
            int size = as_vector(a).size;
            if (size != as_vector(b).size)
                return false;
            for (int i = 0; i < size; ++i)
                if (!equal_recursive(as_vector(a).contents[i], as_vector(b).contents[i], depth + 1))
                    return false;
            return true;
        }
        case lisp_tag::string: {
            const lisp_string &x = as_string(a), &y = as_string(b);
            return x.size == y.size && std::memcmp(x.data, y.data, size_t(x.size)) == 0;
        }
        case lisp_tag::record: {
            const record_type* type = a.address<record_head>()->type;
            return type == b.address<record_head>()->type && type->equal_method &&
                   type->equal_method(a, b, depth);
        }
        default:
            return false;
        }
    }
}

// (equal OBJECT1 OBJECT2)
// Return t if the two objects have the same structure and contents.
Lisp_Object equal(Lisp_Object a, Lisp_Object b)
{
    return box_bool(equal_recursive(a, b, 0));
}

// ---- Sorting

Lisp_Object merge_sorted_lists(Lisp_Object a, Lisp_Object b, Lisp_Object argument,
                               compare_function compare)
{
    Lisp_Object head = nil, last = nil;
    gc_protect guard(head, a, b, argument);
    while (a != nil && b != nil) {
        Lisp_Object& first = compare(car(b), car(a), argument) < 0 ? a : b;
        if (last == nil)
            head = first;
        else
            setcdr(last, first);
        last = first;
        first = cdr(first);
    }
    Lisp_Object rest = a == nil ? b : a;
    if (last == nil)
        return rest;
    setcdr(last, rest);
    return head;
}

Lisp_Object sort_list_with_compare(Lisp_Object list, Lisp_Object argument, compare_function compare)
{
    int count = unbox_int(length(list));
    if (count < 2)
        return list;
    Lisp_Object middle = nthcdr(box_int(count / 2 - 1), list);
    Lisp_Object back = cdr(middle);
    gc_protect guard(list, back, argument);
    setcdr(middle, nil);
    list = sort_list_with_compare(list, argument, compare);
    back = sort_list_with_compare(back, argument, compare);
    return merge_sorted_lists(list, back, argument, compare);
}

static int call_sort_predicate(Lisp_Object x, Lisp_Object y, Lisp_Object predicate)
{
    return call_lisp_2(predicate, x, y) != nil ? 1 : -1;
}

// (sort LIST PREDICATE)
// Sort LIST by changing its cdrs; elements that PREDICATE treats as equal keep their order.
// PREDICATE is called with two elements and returns non-nil if the first
// must precede the second.
Lisp_Object sort(Lisp_Object list, Lisp_Object predicate)
{
    return sort_list_with_compare(list, predicate, call_sort_predicate);
}

constinit primitive equality_primitives[] = {
    {"equal", equal},
    {"sort", sort},
};

void define_equality_primitives()
{
    define_primitives(equality_primitives);
}
