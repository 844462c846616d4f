// `equal', and the stable sort of lists.
#pragma once

#include "core/object.hpp"

bool equal_recursive(Lisp_Object a, Lisp_Object b, int depth);
Lisp_Object equal(Lisp_Object a, Lisp_Object b);

// ---- Sorting

// EARLIER comes before LATER in the list. Returns a negative number to keep this order, and any other
// number to change it.
using compare_function = int (*)(Lisp_Object later, Lisp_Object earlier, Lisp_Object argument);
Lisp_Object sort_list_with_compare(Lisp_Object list, Lisp_Object argument,
                                   compare_function compare);
// If an element of A and one of B are equal, the one of A comes first.
Lisp_Object merge_sorted_lists(Lisp_Object a, Lisp_Object b, Lisp_Object argument,
                               compare_function compare);
Lisp_Object sort(Lisp_Object list, Lisp_Object predicate);
