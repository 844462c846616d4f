// Lists and sequences.
//
// The Lisp functions check their lists and can be interrupted by a quit. The _unchecked ones do
// neither: they are for lists that native code built.
#pragma once

#include "core/data.hpp"

Lisp_Object length(Lisp_Object sequence);
Lisp_Object safe_length(Lisp_Object list);
Lisp_Object nth(Lisp_Object n, Lisp_Object list);
Lisp_Object nthcdr(Lisp_Object n, Lisp_Object list);
Lisp_Object elt(Lisp_Object sequence, Lisp_Object n);
Lisp_Object member(Lisp_Object element, Lisp_Object list);
Lisp_Object memq(Lisp_Object element, Lisp_Object list);
Lisp_Object assoc(Lisp_Object key, Lisp_Object alist);
Lisp_Object assq(Lisp_Object key, Lisp_Object alist);
Lisp_Object rassq(Lisp_Object value, Lisp_Object alist);
Lisp_Object delete_element(Lisp_Object element, Lisp_Object list); // (delete ELT LIST)
Lisp_Object delq(Lisp_Object element, Lisp_Object list);
Lisp_Object nreverse(Lisp_Object list);
Lisp_Object reverse(Lisp_Object list);
Lisp_Object copy_sequence(Lisp_Object sequence);
Lisp_Object copy_alist(Lisp_Object alist);
Lisp_Object copy_tree(Lisp_Object tree, Lisp_Object vecp);
Lisp_Object substring(Lisp_Object string, Lisp_Object from, Lisp_Object to);
Lisp_Object subseq(Lisp_Object sequence, Lisp_Object start, Lisp_Object end);
Lisp_Object append(int count, Lisp_Object* arguments);
Lisp_Object concat(int count, Lisp_Object* arguments);
Lisp_Object vconcat(int count, Lisp_Object* arguments);
Lisp_Object nconc(int count, Lisp_Object* arguments);
Lisp_Object nconc_two(Lisp_Object a, Lisp_Object b);
Lisp_Object string_equal(Lisp_Object a, Lisp_Object b); // symbols count as their names
Lisp_Object string_lessp(Lisp_Object a, Lisp_Object b);

enum class sequence_kind { list, string, vector, bit_vector };
Lisp_Object concat_into(int count, Lisp_Object* arguments, sequence_kind kind, bool last_is_tail);
Lisp_Object concat_two_strings(Lisp_Object a, Lisp_Object b);
Lisp_Object concat_three_strings(Lisp_Object a, Lisp_Object b, Lisp_Object c);
Lisp_Object vconcat_two(Lisp_Object a, Lisp_Object b);
Lisp_Object vconcat_three(Lisp_Object a, Lisp_Object b, Lisp_Object c);
void map_sequence_into(int count, Lisp_Object* results, Lisp_Object function, Lisp_Object sequence);

Lisp_Object memq_unchecked(Lisp_Object element, Lisp_Object list);
Lisp_Object assq_unchecked(Lisp_Object key, Lisp_Object alist);
Lisp_Object rassq_unchecked(Lisp_Object value, Lisp_Object alist);
Lisp_Object delq_unchecked(Lisp_Object element, Lisp_Object list);
// Also releases the conses that it removes. Nothing else may refer to them.
Lisp_Object delq_releasing_conses(Lisp_Object element, Lisp_Object list);
Lisp_Object remassq_unchecked(Lisp_Object key, Lisp_Object alist);
Lisp_Object remrassq_unchecked(Lisp_Object value, Lisp_Object alist);
Lisp_Object assoc_quit_inhibited(Lisp_Object key, Lisp_Object alist);
Lisp_Object remassoc_quit_inhibited(Lisp_Object key, Lisp_Object alist);

// `plist' of a lisp_string is (EXTENT-INFO TICK . PROPERTY-LIST). The tick counts changes of the text.
// Strings without extents have no EXTENT-INFO, unchanged ones no TICK.
void bump_string_modified_tick(Lisp_Object string);
void reject_compiled_function_sequence(const char* name, Lisp_Object object);
