// Range tables: ranges of integers, each with a Lisp value.
#pragma once

#include "core/object.hpp"

Lisp_Object make_range_table();
Lisp_Object get_range_table(Lisp_Object position, Lisp_Object table, Lisp_Object default_value);
Lisp_Object put_range_table(Lisp_Object start, Lisp_Object end, Lisp_Object value,
                            Lisp_Object table);
Lisp_Object clear_range_table(Lisp_Object table);
// Sets the value of the integers from FIRST to LAST. If VALUE is the unbound marker, removes them.
void range_table_store(Lisp_Object table, int first, int last, Lisp_Object value);

// A table as one block of bytes that can be copied to any address. Reading a copy may move its entries, to align
// them, so the copy must be writable.
int unified_range_table_size(Lisp_Object table);
void unified_range_table_copy_into(Lisp_Object table, void* destination);
int unified_range_table_total_size(const void* block);
int unified_range_table_count(void* block);
Lisp_Object unified_range_table_lookup(void* block, int position, Lisp_Object default_value);
void unified_range_table_entry(void* block, int index, int* first, int* last, Lisp_Object* value);
