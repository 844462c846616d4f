// `equal', and the stable sort of lists.
#pragma once

#include "core/object.hpp"

bool equal_recursive(Lisp_Object a, Lisp_Object b, int depth);
Lisp_Object equal(Lisp_Object a, Lisp_Object b);

// ---- Sorting

// Compares X with Y, which stands before X in the list to sort. In merge_sorted_lists(), Y is from list
// A and X from list B. Returns a negative number if Y can stay before X, and any other number if X must
// come first.
using compare_function = int (*)(Lisp_Object x, Lisp_Object y, Lisp_Object argument);
Lisp_Object sort_list_with_compare(Lisp_Object list, Lisp_Object argument,
                                   compare_function compare);
Lisp_Object merge_sorted_lists(Lisp_Object a, Lisp_Object b, Lisp_Object argument,
                               compare_function compare);
Lisp_Object sort(Lisp_Object list, Lisp_Object predicate);
