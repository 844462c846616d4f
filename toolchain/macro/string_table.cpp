#include "string_table.hpp"

#include <cstring>
#include <new>
#include <utility>

// The key of a deleted entry. Searches skip it, and insertions reuse its slot.
static const char _deleted_[] = "";

constexpr int reading = 0, writing = 1;

static void empty_slots(hash_control& table, int sizelog)
{
    std::vector<hash_entry> slots(size_t(1) << sizelog);
    table.hash_where.swap(slots);
    table.hash_sizelog = sizelog;
    table.hash_mask = (1u << sizelog) - 1;
    table.hash_full = 1u << (sizelog - 1);
    table.deleted = 0;
    table.hash_stat[table.slot_count] = 1u << sizelog;
    table.hash_stat[table.used_slots] = 0;
}

hash_control hash_new()
{
    hash_control table = {};
    empty_slots(table, 10);
    return table;
}

static uint32_t hash_code(const hash_control& table, const char* key)
{
    int n = table.hash_sizelog - 3;
    uint32_t h = 0;
    for (; *key; ++key) {
        uint32_t c = static_cast<signed char>(*key);
        h += c;
        h = (h << 3) + (int32_t(h) >> n) + c;
    }
    return h;
}

// Returns the slot that holds KEY. If there is none, returns a free slot for KEY, and stores KEY's
// hash code there.
static hash_entry& hash_ask(hash_control& table, const char* key, int access)
{
    uint32_t h = hash_code(table, key);
    hash_entry* reusable = nullptr;
    unsigned passed = 0;
    ++table.hash_stat[table.accesses + access];
    for (uint32_t at = h & table.hash_mask;; at = (at + 1) & table.hash_mask, ++passed) {
        hash_entry& slot = table.hash_where[at];
        if (slot.hash_string == _deleted_) {
            if (!reusable)
                reusable = &slot;
            continue;
        }
        bool found = slot.hash_string == key;
        if (slot.hash_string && !found && slot.h == h) {
            found = strcmp(slot.hash_string, key) == 0;
            table.hash_stat[table.string_compares + access] += !found;
        }
        if (found || !slot.hash_string) {
            table.hash_stat[table.collisions + access] += passed;
            hash_entry& result = found || !reusable ? slot : *reusable;
            result.h = h;
            return result;
        }
    }
}

static bool holds_key(const hash_entry& slot)
{
    return slot.hash_string && slot.hash_string != _deleted_;
}

static void fill(hash_control& table, hash_entry& slot, const char* key, const void* value)
{
    table.deleted -= slot.hash_string == _deleted_;
    ++table.hash_stat[table.used_slots];
    slot.hash_string = key;
    slot.hash_value = const_cast<void*>(value);
}

// Call this before an insertion. It makes sure that empty slots remain, so that every search ends.
// A table that is full of deleted entries is rebuilt without growing.
static const char* make_room(hash_control& table)
{
    unsigned used = table.hash_stat[table.used_slots];
    if (used + table.deleted <= table.hash_full)
        return nullptr;
    std::vector<hash_entry> old;
    old.swap(table.hash_where);
    try {
        empty_slots(table, table.hash_sizelog + (used > table.hash_full / 2));
    } catch (const std::bad_alloc&) {
        old.swap(table.hash_where);
        return "no memory for a larger table";
    }
    for (const hash_entry& entry : old)
        if (holds_key(entry))
            fill(table, hash_ask(table, entry.hash_string, writing), entry.hash_string,
                 entry.hash_value);
    return nullptr;
}

const char* hash_insert(hash_control& table, const char* key, const void* value)
{
    if (const char* failure = make_room(table))
        return failure;
    hash_entry& slot = hash_ask(table, key, writing);
    if (holds_key(slot))
        return "exists";
    fill(table, slot, key, value);
    return nullptr;
}

const char* hash_jam(hash_control& table, const char* key, const void* value)
{
    if (const char* failure = make_room(table))
        return failure;
    hash_entry& slot = hash_ask(table, key, writing);
    if (holds_key(slot)) {
        // Replace the key too: the caller may free the old one together with the old value.
        slot.hash_string = key;
        slot.hash_value = const_cast<void*>(value);
    } else {
        fill(table, slot, key, value);
    }
    return nullptr;
}

void* hash_find(hash_control& table, const char* key)
{
    const hash_entry& slot = hash_ask(table, key, reading);
    return holds_key(slot) ? slot.hash_value : nullptr;
}

void* hash_replace(hash_control& table, const char* key, const void* value)
{
    hash_entry& slot = hash_ask(table, key, writing);
    if (!holds_key(slot))
        return nullptr;
    void* former = slot.hash_value;
    slot.hash_value = const_cast<void*>(value);
    return former;
}

void* hash_delete(hash_control& table, const char* key)
{
    hash_entry& slot = hash_ask(table, key, writing);
    if (!holds_key(slot))
        return nullptr;
    slot.hash_string = _deleted_;
    ++table.deleted;
    --table.hash_stat[table.used_slots];
    return std::exchange(slot.hash_value, nullptr);
}

void hash_print_statistics(FILE* stream, const char* name, const hash_control& table)
{
    unsigned long slots = table.hash_stat[table.slot_count];
    unsigned long used = table.hash_stat[table.used_slots];
    fprintf(stream, "%s hash statistics:\n\t%lu/%lu slots used (%lu%%)\n", name, used, slots,
            (slots / 2 + used * 100) / slots);
    constexpr struct {
        const char* name;
        int first;
    } rows[] = {{"accesses:", hash_control::accesses},
                {"collisions:", hash_control::collisions},
                {"string compares:", hash_control::string_compares}};
    for (const auto& row : rows) {
        unsigned reads = table.hash_stat[row.first + reading];
        unsigned writes = table.hash_stat[row.first + writing];
        fprintf(stream, "\t%-16s %6ur + %6uw = %7u\n", row.name, reads, writes, reads + writes);
    }
}
