// Hash tables with open addressing and double hashing, for native code. Lisp hash tables use them too, with
// a Lisp vector for the entries.
//
// Keys and values are 32-bit words: Lisp objects, addresses below 2^32, or numbers. A slot with the key 0 has
// no entry. If its value is 0 too, it is empty, and a search ends there. If its value is nil, its entry was removed,
// and a search goes on. The entry for the key 0 itself is stored separately.
#pragma once

#include "core/object.hpp"

struct open_hash_entry {
    uint32_t key, value;
};

struct open_hash_table {
    open_hash_entry* entries;
    bool null_key_present;
    uint32_t null_key_value;
    int size;
    // The number of entries, plus those removed since the table was last rebuilt. A search for a missing key passes
    // over both and ends only at an empty slot, so the table grows before the last empty slot is used.
    int count;
    uint32_t (*hash)(uint32_t key);                  // null: the key is its hash
    bool (*test)(uint32_t stored_key, uint32_t key); // null: keys are compared by identity
    // The Lisp table whose vector holds the entries, or the integer 0 if they are in native memory.
    Lisp_Object owner;
};

open_hash_table* open_hash_table_new(int expected_count);
open_hash_table* open_hash_table_new_with_functions(int expected_count, uint32_t (*hash)(uint32_t),
                                                    bool (*test)(uint32_t, uint32_t));
// The keys are 32-bit addresses of C strings.
open_hash_table* open_hash_table_new_string_keys(int expected_count);
void open_hash_table_free(open_hash_table* table);
int open_hash_table_prime_size(int expected_count);

// Returns 0 if the table does not have KEY. Otherwise returns the stored key, but 1 if that is 0.
uint32_t open_hash_table_lookup(uint32_t key, const open_hash_table& table, uint32_t* value);
void open_hash_table_put(uint32_t key, uint32_t value, open_hash_table& table);
void open_hash_table_remove(uint32_t key, open_hash_table& table);
void open_hash_table_clear(open_hash_table& table);
void open_hash_table_reserve(open_hash_table& table, int expected_count);
void copy_hash(open_hash_table& destination, const open_hash_table& source);

template <class Function> void open_hash_table_map(const open_hash_table& table, Function function)
{
    if (table.null_key_present)
        function(0, table.null_key_value);
    for (int i = 0; i < table.size; ++i)
        if (table.entries[i].key)
            function(table.entries[i].key, table.entries[i].value);
}

template <class Predicate>
void open_hash_table_map_remove(open_hash_table& table, Predicate predicate)
{
    if (table.null_key_present && predicate(0, table.null_key_value)) {
        table.null_key_present = false;
        table.null_key_value = 0;
    }
    for (int i = 0; i < table.size; ++i)
        if (table.entries[i].key && predicate(table.entries[i].key, table.entries[i].value))
            table.entries[i] = {0, nil.word};
}

uint32_t hash_zstring(const char* text); // null hashes to 0
uint32_t hash_bytes(const void* bytes, int size);
bool zstrings_equal(const char* a, const char* b);

// Makes a vector for SIZE entries, and stores it in the Lisp hash table OWNER (hash_tables.cpp).
open_hash_entry* allocate_owned_entries(Lisp_Object owner, int size);
