// A table from strings to pointers: open addressing, linear probing.
//
// Keys are not copied: the caller's string must live as long as its entry. Values lose their const,
// as with strchr.
#pragma once

#include <cstdint>
#include <cstdio>
#include <vector>

struct hash_entry {
    const char* hash_string = nullptr; // nullptr: empty
    void* hash_value = nullptr;        // nullptr in empty and deleted entries
    uint32_t h = 0;                    // the key's hash code, which depends on the table's size
};

struct hash_control {
    std::vector<hash_entry> hash_where;
    int hash_sizelog;   // log2 of the number of slots
    uint32_t hash_mask; // number of slots - 1
    uint32_t hash_full; // if more slots than this are taken, the next insertion rebuilds the table
    uint32_t deleted;   // slots of deleted entries

    // Indexes of hash_stat. accesses, collisions and string_compares have two elements each: the
    // first counts reads, the next one counts writes.
    enum { slot_count, accesses, collisions = 3, used_slots = 5, string_compares };
    unsigned hash_stat[8];
};

hash_control hash_new();

// Adds a new key. Returns nullptr, or an error such as "exists".
const char* hash_insert(hash_control& table, const char* key, const void* value);

// Adds a key or replaces its value. Returns nullptr, or an error if the table could not grow.
const char* hash_jam(hash_control& table, const char* key, const void* value);

// These return the (former) value, or nullptr if there is no such key.
void* hash_find(hash_control& table, const char* key);
void* hash_replace(hash_control& table, const char* key, const void* value);
void* hash_delete(hash_control& table, const char* key);

void hash_print_statistics(FILE* stream, const char* name, const hash_control& table);
