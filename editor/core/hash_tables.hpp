// Lisp hash tables, including weak ones.
#pragma once

#include "core/object.hpp"

enum class hash_weakness : int32_t { none, key, value, key_car, value_car, both };
enum class hash_test { eq, eql, equal };

Lisp_Object new_hashtable(int size, hash_weakness weakness, hash_test test);
bool is_hashtable(Lisp_Object x);
Lisp_Object gethash(Lisp_Object key, Lisp_Object table, Lisp_Object default_value);
Lisp_Object puthash(Lisp_Object key, Lisp_Object value, Lisp_Object table);
Lisp_Object remhash(Lisp_Object key, Lisp_Object table);
// FUNCTION must not change the table.
void hashtable_map_c(void (*function)(Lisp_Object key, Lisp_Object value, void* data),
                     Lisp_Object table, void* data);
void hashtable_remove_if_c(bool (*predicate)(Lisp_Object key, Lisp_Object value, void* data),
                           Lisp_Object table, void* data);

uint32_t hash_object_for_equal(Lisp_Object object, int depth);
uint32_t hash_bytes(const void* bytes, int size);

// For the collector: marks the entries that weak tables must keep. Returns whether it marked anything.
bool weak_hashtables_mark_reachable(bool (*is_marked)(Lisp_Object), mark_function mark);
// For the collector: removes from weak tables all entries with an unmarked key or value.
void weak_hashtables_prune(bool (*is_marked)(Lisp_Object));
