#include "core/open_hash_table.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"

#include <algorithm>
#include <iterator>

constexpr int open_hash_primes[] = {
    13,     29,     37,      47,      59,      71,      89,      107,    131,    163,    197,
    239,    293,    353,     431,     521,     631,     761,     919,    1103,   1327,   1597,
    1931,   2333,   2801,    3371,    4049,    4861,    5839,    7013,   8419,   10103,  12143,
    14591,  17519,  21023,   25229,   30293,   36353,   43627,   52361,  62851,  75431,  90523,
    108631, 130363, 156437,  187751,  225307,  270371,  324449,  389357, 467237, 560689, 672827,
    807403, 968897, 1162687, 1395263, 1674319, 2009191, 2411033, 2893249};

static int prime_from(int64_t minimum)
{
    const int* found =
        std::lower_bound(std::begin(open_hash_primes), std::end(open_hash_primes) - 1, minimum);
    return *found;
}

static int64_t room_for(int count)
{
    return int64_t(count) * 13 / 10;
}

// A table of the largest size cannot grow, so it may get fuller than smaller ones.
constexpr int largest_size = *(std::end(open_hash_primes) - 1);
constexpr int most_in_largest = largest_size - largest_size / 64;

int open_hash_table_prime_size(int expected_count)
{
    return prime_from(room_for(expected_count));
}

// ---- Hashing texts

uint32_t hash_bytes(const void* bytes, int size)
{
    uint32_t hash = 0;
    auto* text = static_cast<const unsigned char*>(bytes);
    for (int i = 0; text && i < size; ++i) {
        hash = (hash << 4) + text[i];
        if (uint32_t high = hash & 0xf0000000) {
            hash ^= high >> 24;
            hash ^= high;
        }
    }
    return hash;
}

uint32_t hash_zstring(const char* text)
{
    return text ? hash_bytes(text, int(std::strlen(text))) : 0;
}

bool zstrings_equal(const char* a, const char* b)
{
    return a == b || (a && b && std::strcmp(a, b) == 0);
}

static const char* text_at(uint32_t address)
{
    return reinterpret_cast<const char*>(uintptr_t(address));
}

// ---- Making and freeing

static open_hash_entry* new_entries(Lisp_Object owner, int size)
{
    if (owner != box_int(0))
        return allocate_owned_entries(owner, size);
    return static_cast<open_hash_entry*>(
        checked_malloc_zeroed(size_t(size) * sizeof(open_hash_entry)));
}

open_hash_table* open_hash_table_new_with_functions(int expected_count, uint32_t (*hash)(uint32_t),
                                                    bool (*test)(uint32_t, uint32_t))
{
    auto* table = static_cast<open_hash_table*>(checked_malloc(sizeof(open_hash_table)));
    int size = open_hash_table_prime_size(expected_count);
    *table = {new_entries(box_int(0), size), false, 0, size, 0, hash, test, box_int(0)};
    return table;
}

open_hash_table* open_hash_table_new(int expected_count)
{
    return open_hash_table_new_with_functions(expected_count, nullptr, nullptr);
}

open_hash_table* open_hash_table_new_string_keys(int expected_count)
{
    return open_hash_table_new_with_functions(
        expected_count, [](uint32_t key) { return hash_zstring(text_at(key)); },
        [](uint32_t a, uint32_t b) { return zstrings_equal(text_at(a), text_at(b)); });
}

void open_hash_table_free(open_hash_table* table)
{
    if (table->owner != box_int(0))
        return;
    checked_free(table->entries);
    checked_free(table);
}

// ---- Probing

class probe {
    const open_hash_table& table;
    uint32_t hash;
    int index;

public:
    probe(const open_hash_table& table, uint32_t key)
        : table(table), hash(table.hash ? table.hash(key) : key),
          index(int(hash % uint32_t(table.size)))
    {
    }
    open_hash_entry& slot() const { return table.entries[index]; }
    void next()
    {
        index += int(hash % uint32_t(table.size - 2)) + 1;
        if (index >= table.size)
            index -= table.size;
    }
};

static bool matches(const open_hash_table& table, const open_hash_entry& slot, uint32_t key)
{
    return slot.key == key || (slot.key && table.test && table.test(slot.key, key));
}

static bool is_empty(const open_hash_entry& slot)
{
    return slot.key == 0 && slot.value == 0;
}

static open_hash_entry* find(const open_hash_table& table, uint32_t key)
{
    for (probe at(table, key); !is_empty(at.slot()); at.next())
        if (matches(table, at.slot(), key))
            return &at.slot();
    return nullptr;
}

uint32_t open_hash_table_lookup(uint32_t key, const open_hash_table& table, uint32_t* value)
{
    if (key == 0) {
        *value = table.null_key_value;
        return table.null_key_present;
    }
    const open_hash_entry* slot = find(table, key);
    *value = slot ? slot->value : 0;
    return slot ? slot->key : 0;
}

// ---- Changing

static void store(uint32_t key, uint32_t value, open_hash_table& table)
{
    probe at(table, key);
    while (at.slot().key != 0 && !matches(table, at.slot(), key))
        at.next();
    open_hash_entry& slot = at.slot();
    bool replaces = slot.key != 0, was_empty = is_empty(slot);
    slot = {key, value};
    if (replaces)
        return;
    if (!was_empty) {
        // The slot was a removed entry: an older entry for the key may follow.
        for (at.next(); !is_empty(at.slot()); at.next())
            if (matches(table, at.slot(), key)) {
                at.slot() = {0, nil.word};
                return;
            }
    }
    ++table.count;
}

// Moves the entries to MINIMUM or more slots. All keys differ, so there is no need to compare them.
static void rebuild(open_hash_table& table, int64_t minimum)
{
    open_hash_entry* old = table.entries;
    int old_size = table.size, size = prime_from(minimum);
    table.entries = new_entries(table.owner, size);
    table.size = size;
    table.count = 0;
    for (int i = 0; i < old_size; ++i) {
        if (!old[i].key)
            continue;
        probe at(table, old[i].key);
        while (at.slot().key != 0)
            at.next();
        at.slot() = old[i];
        ++table.count;
    }
    if (table.owner == box_int(0))
        checked_free(old);
}

void open_hash_table_put(uint32_t key, uint32_t value, open_hash_table& table)
{
    if (key == 0) {
        table.null_key_value = value;
        table.null_key_present = true;
        return;
    }
    if (table.size == largest_size) {
        if (table.count >= most_in_largest && !find(table, key)) {
            rebuild(table, largest_size); // drops the removed entries
            if (table.count >= most_in_largest)
                signal_memory_exhausted();
        }
    } else if (table.size < room_for(table.count) + 1) {
        rebuild(table, int64_t(table.size) + 1);
    }
    store(key, value, table);
}

void open_hash_table_remove(uint32_t key, open_hash_table& table)
{
    if (key == 0) {
        table.null_key_present = false;
        table.null_key_value = 0;
    } else if (open_hash_entry* slot = find(table, key)) {
        *slot = {0, nil.word};
    }
}

void open_hash_table_clear(open_hash_table& table)
{
    std::fill_n(table.entries, table.size, open_hash_entry{0, 0});
    table.null_key_present = false;
    table.null_key_value = 0;
    table.count = 0;
}

void open_hash_table_reserve(open_hash_table& table, int expected_count)
{
    if (table.size < room_for(expected_count))
        rebuild(table, room_for(expected_count) + 1);
}

void copy_hash(open_hash_table& destination, const open_hash_table& source)
{
    if ((destination.owner == box_int(0)) != (source.owner == box_int(0)))
        signal_error_formatted("Incompatible hashtable types to copy_hash.");
    if (destination.size != source.size) {
        if (destination.owner == box_int(0))
            checked_free(destination.entries);
        destination.entries = new_entries(destination.owner, source.size);
        destination.size = source.size;
    }
    destination.count = source.count;
    destination.null_key_present = source.null_key_present;
    destination.null_key_value = source.null_key_value;
    destination.hash = source.hash;
    destination.test = source.test;
    std::copy_n(source.entries, source.size, destination.entries);
}
