// Range tables: sorted ranges of integers, each with a value.

#include "core/range_table.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/dynarr.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/hash_tables.hpp"
#include "core/start_up.hpp"
#include "lisp/printer.hpp"
#include "lisp/reader.hpp"

#include <algorithm>
#include <cstdio>

struct range_entry {
    int32_t first, last;
    Lisp_Object value;
};

// Entries are sorted and do not overlap.
struct range_table {
    lcrecord_head header;
    Dynarr<range_entry>* entries;
    static record_type_pair type;
};

static constinit struct {
    symbol_global range_table_p{"range-table-p"}, range_table{"range-table"}, data{"data"};
} symbols;

static Dynarr<range_entry>& entries_of(Lisp_Object x)
{
    return *as<range_table>(x)->entries;
}

static range_table* table_argument(Lisp_Object x)
{
    if (!is<range_table>(x))
        signal_wrong_type(symbols.range_table_p, x);
    return as<range_table>(x);
}

// ---- The record type

static Lisp_Object range_table_mark(Lisp_Object x, mark_function mark)
{
    for (const range_entry& entry : entries_of(x))
        mark(entry.value);
    return nil;
}

static void range_table_print(Lisp_Object x, Lisp_Object target, bool)
{
    print_c_text("#s(range-table data (", target);
    for (int i = 0; i < entries_of(x).cur; ++i) {
        range_entry entry = entries_of(x)[i];
        char text[50];
        const char* separator = i > 0 ? " " : "";
        int length = entry.first == entry.last
                         ? std::snprintf(text, sizeof text, "%s%d ", separator, entry.first)
                         : std::snprintf(text, sizeof text, "%s(%d %d) ", separator, entry.first,
                                         entry.last);
        print_bytes(text, length, target);
        print_object(entry.value, target, true);
    }
    print_c_text("))", target);
}

static void range_table_finalize(void* record, bool for_disksave)
{
    if (!for_disksave)
        dynarr_destroy(static_cast<range_table*>(record)->entries);
}

static bool range_table_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    return std::equal(entries_of(a).begin(), entries_of(a).end(), entries_of(b).begin(),
                      entries_of(b).end(), [depth](const range_entry& x, const range_entry& y) {
                          return x.first == y.first && x.last == y.last &&
                                 equal_recursive(x.value, y.value, depth + 1);
                      });
}

static uint32_t range_table_hash(Lisp_Object x, int depth)
{
    constexpr uint32_t multiplier = 65599;
    const Dynarr<range_entry>& entries = entries_of(x);
    int count = entries.cur, samples = std::min(count, 5);
    uint32_t hash = uint32_t(count);
    for (int i = 0; i < samples; ++i) {
        const range_entry& entry = entries[i * count / samples];
        hash = hash * multiplier + uint32_t(entry.first) * (multiplier * multiplier) +
               uint32_t(entry.last) * multiplier + hash_object_for_equal(entry.value, depth + 1);
    }
    return hash;
}

constinit record_type_pair range_table::type{{.type_name = "range-table",
                                              .mark_method = range_table_mark,
                                              .print_method = range_table_print,
                                              .finalize_method = range_table_finalize,
                                              .equal_method = range_table_equal,
                                              .hash_method = range_table_hash,
                                              .fixed_size = sizeof(range_table)}};

// ---- Looking up and storing

// Returns the entry that contains POSITION, or null. ENTRIES must be sorted.
static const range_entry* find_range(const range_entry* entries, int count, int position)
{
    const range_entry* found = std::partition_point(
        entries, entries + count, [position](const range_entry& e) { return e.last < position; });
    return found < entries + count && found->first <= position ? found : nullptr;
}

// Removes [first, last] from every entry that overlaps it. Returns the index at which to insert an entry for
// it.
static int clear_range(Dynarr<range_entry>& entries, int first, int last)
{
    int at = int(std::partition_point(entries.begin(), entries.end(),
                                      [first](const range_entry& e) { return e.last < first; }) -
                 entries.begin());
    if (at < entries.cur && entries[at].first < first) {
        range_entry before = entries[at];
        if (before.last > last) {
            range_entry rest{last + 1, before.last, before.value};
            dynarr_insert_range(&entries, &rest, 1, at + 1);
        }
        entries[at].last = first - 1;
        ++at;
    }
    int covered = at;
    while (covered < entries.cur && entries[covered].last <= last)
        ++covered;
    dynarr_delete_range(&entries, at, covered - at);
    if (at < entries.cur && entries[at].first <= last)
        entries[at].first = last + 1;
    return at;
}

void range_table_store(Lisp_Object table, int first, int last, Lisp_Object value)
{
    Dynarr<range_entry>& entries = entries_of(table);
    int at = clear_range(entries, first, last);
    if (value == unbound_marker)
        return;
    range_entry fresh{first, last, value};
    dynarr_insert_range(&entries, &fresh, 1, at);
    auto joins = [&](int i) {
        return entries[i].value == entries[i + 1].value &&
               entries[i].last + 1 == entries[i + 1].first;
    };
    if (at > 0 && joins(at - 1)) {
        entries[at - 1].last = last;
        dynarr_delete_range(&entries, at--, 1);
    }
    if (at + 1 < entries.cur && joins(at)) {
        entries[at + 1].first = entries[at].first;
        dynarr_delete_range(&entries, at, 1);
    }
}

// ---- A table as one relocatable block of bytes
//
// Layout: the offset of the entry count (1 byte), the size of the block (3 bytes), padding, the entry count
// (4 bytes, aligned), the entries.

constexpr int unified_overhead = 12;

static int aligned_offset(const unsigned char* block)
{
    return int((reinterpret_cast<uintptr_t>(block) + 7) / 4 * 4 -
               reinterpret_cast<uintptr_t>(block));
}

int unified_range_table_size(Lisp_Object table)
{
    return int(sizeof(range_entry)) * entries_of(table).cur + unified_overhead;
}

void unified_range_table_copy_into(Lisp_Object table, void* destination)
{
    auto* block = static_cast<unsigned char*>(destination);
    const Dynarr<range_entry>& entries = entries_of(table);
    int size = unified_range_table_size(table), offset = aligned_offset(block);
    block[0] = (unsigned char)offset;
    for (int i = 0; i < 3; ++i)
        block[1 + i] = (unsigned char)(size >> 8 * i);
    std::memcpy(block + offset, &entries.cur, 4);
    std::memcpy(block + offset + 4, entries.data, size_t(entries.cur) * sizeof(range_entry));
}

int unified_range_table_total_size(const void* data)
{
    auto* block = static_cast<const unsigned char*>(data);
    return block[1] | block[2] << 8 | block[3] << 16;
}

// Returns the address of the entry count; the entries come after it. If the block was copied to another
// alignment, first moves the count and the entries to the right place.
static const int32_t* unified_contents(void* data)
{
    auto* block = static_cast<unsigned char*>(data);
    int offset = aligned_offset(block);
    if (block[0] != offset) {
        std::memmove(block + offset, block + block[0],
                     size_t(unified_range_table_total_size(block) - 8));
        block[0] = (unsigned char)offset;
    }
    return reinterpret_cast<const int32_t*>(block + offset);
}

static const range_entry* unified_entries(void* block)
{
    return reinterpret_cast<const range_entry*>(unified_contents(block) + 1);
}

int unified_range_table_count(void* block)
{
    return *unified_contents(block);
}

Lisp_Object unified_range_table_lookup(void* block, int position, Lisp_Object default_value)
{
    const range_entry* found =
        find_range(unified_entries(block), unified_range_table_count(block), position);
    return found ? found->value : default_value;
}

void unified_range_table_entry(void* block, int index, int* first, int* last, Lisp_Object* value)
{
    lisp_assert(index >= 0 && index < unified_range_table_count(block));
    const range_entry& entry = unified_entries(block)[index];
    *first = entry.first;
    *last = entry.last;
    *value = entry.value;
}

// ---- Primitives

// (range-table-p OBJECT)
// Return t if OBJECT is a range table.
static Lisp_Object range_table_p(Lisp_Object x)
{
    return box_bool(is<range_table>(x));
}

// (make-range-table)
// Return a new, empty range table.
// It maps ranges of integers to values.
Lisp_Object make_range_table()
{
    auto* entries = dynarr_create<range_entry>();
    range_table* table = new_lcrecord_of<range_table>();
    table->entries = entries;
    return to_lisp(table);
}

// (copy-range-table TABLE)
// Return a new range table with the contents of TABLE.
static Lisp_Object copy_range_table(Lisp_Object x)
{
    table_argument(x);
    Lisp_Object copy = make_range_table();
    entries_of(copy).append(entries_of(x).data, entries_of(x).cur);
    return copy;
}

static int position_argument(Lisp_Object position)
{
    while (!is_integer(position))
        position = signal_wrong_type_continuable(predicates.integerp, position);
    return unbox_int(position);
}

// (get-range-table POS TABLE &optional DEFAULT)
// Return the value of the range in TABLE that contains POS, or DEFAULT.
Lisp_Object get_range_table(Lisp_Object position, Lisp_Object x, Lisp_Object default_value)
{
    table_argument(x);
    int wanted = position_argument(position);
    const Dynarr<range_entry>& entries = entries_of(x);
    const range_entry* found = find_range(entries.data, entries.cur, wanted);
    return found ? found->value : default_value;
}

// (put-range-table START END VALUE TABLE)
// Make VALUE the value of the integers from START to END in TABLE.
// Return nil.
Lisp_Object put_range_table(Lisp_Object start, Lisp_Object end, Lisp_Object value, Lisp_Object x)
{
    table_argument(x);
    int first = position_argument(start), last = position_argument(end);
    if (first > last)
        signal_error_with_two_objects("start must be <= end", box_int(first), box_int(last));
    range_table_store(x, first, last, value);
    return nil;
}

// (remove-range-table START END TABLE)
// Remove the integers from START to END from TABLE.
// Return nil.
static Lisp_Object remove_range_table(Lisp_Object start, Lisp_Object end, Lisp_Object table)
{
    return put_range_table(start, end, unbound_marker, table);
}

// (clear-range-table TABLE)
// Remove everything from TABLE.
// Return nil.
Lisp_Object clear_range_table(Lisp_Object x)
{
    table_argument(x)->entries->clear();
    return nil;
}

// (map-range-table FUNCTION TABLE)
// Signal an error: this is not implemented.
static Lisp_Object map_range_table(Lisp_Object, Lisp_Object)
{
    signal_error_formatted("not yet implemented");
}

// ---- #s(range-table data (RANGE VALUE ...))

static bool is_range(Lisp_Object x)
{
    return is_integer(x) || (is_cons(x) && is_integer(car_of(x)) && is_cons(cdr_of(x)) &&
                             is_integer(car_of(cdr_of(x))) && cdr_of(cdr_of(x)) == nil);
}

static bool validate_data(Lisp_Object, Lisp_Object value, errb_mode)
{
    for (Lisp_Object tail = value; tail != nil; tail = cdr_of(cdr_of(tail))) {
        if (!is_cons(tail) || !is_cons(cdr_of(tail)))
            signal_error_with_object("Invalid list format", value);
        if (!is_range(car_of(tail)))
            signal_error_with_object("Invalid range format", car_of(tail));
    }
    return true;
}

static Lisp_Object instantiate(Lisp_Object keywords)
{
    Lisp_Object table = make_range_table();
    if (keywords == nil)
        return table;
    gc_protect guard(table);
    for (Lisp_Object tail = car_of(cdr_of(keywords)); tail != nil; tail = cdr_of(cdr_of(tail))) {
        Lisp_Object range = car_of(tail), value = car_of(cdr_of(tail));
        bool single = is_integer(range);
        put_range_table(single ? range : car_of(range), single ? range : car_of(cdr_of(range)),
                        value, table);
    }
    return table;
}

constinit primitive range_table_primitives[] = {
    {"range-table-p", range_table_p},         {"make-range-table", make_range_table},
    {"copy-range-table", copy_range_table},   {"get-range-table", get_range_table, required(2)},
    {"put-range-table", put_range_table},     {"remove-range-table", remove_range_table},
    {"clear-range-table", clear_range_table}, {"map-range-table", map_range_table},
};

void register_symbols_rangetab()
{
    define_symbol_globals(symbols);
    define_primitives(range_table_primitives);
}

void register_structure_types_rangetab()
{
    structure_type* type = register_structure_type(symbols.range_table, nullptr, instantiate);
    register_structure_keyword(type, symbols.data, validate_data);
}
