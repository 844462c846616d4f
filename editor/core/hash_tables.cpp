// Lisp hash tables (hash_tables.hpp). The keys and values are in a Lisp vector, which
// open_hash_table.cpp searches.

#include "core/hash_tables.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/open_hash_table.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"

struct hashtable {
    lcrecord_head header;
    int fullness;
    hash_test test;
    Lisp_Object null_key_value; // the value for the key 0, or the unbound marker if there is none
    Lisp_Object harray;         // alternating keys and values
    hash_weakness weakness;
    Lisp_Object next_weak; // the next weak table, or the unbound marker if this one is not weak
    static record_type_pair type;
};

static Lisp_Object weak_tables; // linked by next_weak; ends with nil

static constinit struct {
    symbol_global hashtablep{"hashtablep"}, eq{"eq"}, eql{"eql"}, equal{"equal"}, lambda{"lambda"},
        autoload{"autoload"};
} symbols;

bool is_hashtable(Lisp_Object x)
{
    return is<hashtable>(x);
}

// ---- Hashes consistent with `equal'

constexpr uint32_t multiplier = 65599;

// Uses at most five elements, spread over the array.
template <class Element> static uint32_t hash_elements(int count, Element element)
{
    uint32_t hash = 0;
    int samples = count > 5 ? 5 : count;
    for (int i = 0; i < samples; ++i)
        hash = element(count > 5 ? int(int64_t(i) * count / 5) : i) + hash * multiplier;
    return hash;
}

uint32_t hash_object_for_equal(Lisp_Object x, int depth)
{
    if (depth > 5)
        return 0;
    switch (x.tag()) {
    case lisp_tag::cons:
        return hash_object_for_equal(car_of(x), depth + 1) * multiplier +
               hash_object_for_equal(cdr_of(x), depth + 1);
    case lisp_tag::string:
        return obarray_hash(as_string(x).data, as_string(x).size);
    case lisp_tag::vector: {
        const lisp_vector& vector = as_vector(x);
        return hash_elements(
                   vector.size,
                   [&](int i) { return hash_object_for_equal(vector.contents[i], depth + 2); }) +
               uint32_t(vector.size) * multiplier;
    }
    case lisp_tag::record:
        if (auto hash = x.address<record_head>()->type->hash_method)
            return hash(x, depth);
        return x.word;
    default:
        return x.word;
    }
}

static bool words_equal(uint32_t a, uint32_t b)
{
    return equal_recursive({a}, {b}, 0);
}
static uint32_t hash_for_equal(uint32_t key)
{
    return hash_object_for_equal({key}, 0);
}

static bool words_eql(uint32_t a, uint32_t b)
{
    return is_float({a}) && is_float({b}) && words_equal(a, b);
}
static uint32_t hash_for_eql(uint32_t key)
{
    return is_float({key}) ? hash_for_equal(key) : key;
}

// ---- A Lisp table as an open_hash_table

static open_hash_table view_of(const hashtable* table)
{
    lisp_vector& vector = as_vector(table->harray);
    lisp_assert(vector.size >= 0 || gc_in_progress);
    int length = vector.size < 0 ? ~vector.size : vector.size;
    bool null_key = table->null_key_value != unbound_marker;
    open_hash_table view{reinterpret_cast<open_hash_entry*>(vector.contents),
                         null_key,
                         null_key ? table->null_key_value.word : 0,
                         length / 2,
                         table->fullness,
                         nullptr,
                         nullptr,
                         to_lisp(table)};
    if (table->test == hash_test::eql) {
        view.hash = hash_for_eql;
        view.test = words_eql;
    } else if (table->test == hash_test::equal) {
        view.hash = hash_for_equal;
        view.test = words_equal;
    }
    return view;
}

static void write_back(hashtable* table, const open_hash_table& view)
{
    table->harray =
        make_pointer(reinterpret_cast<char*>(view.entries) - sizeof(lisp_vector), lisp_tag::vector);
    table->null_key_value =
        view.null_key_present ? Lisp_Object{view.null_key_value} : unbound_marker;
    table->fullness = view.count;
}

// OWNER gets the new entries at once, so that the collector finds them.
open_hash_entry* allocate_owned_entries(Lisp_Object owner, int size)
{
    Lisp_Object vector = new_vector_filled(2 * size, box_int(0));
    as<hashtable>(owner)->harray = vector;
    return reinterpret_cast<open_hash_entry*>(as_vector(vector).contents);
}

static hashtable* table_argument(Lisp_Object x)
{
    if (!is<hashtable>(x))
        signal_wrong_type(symbols.hashtablep, x);
    return as<hashtable>(x);
}

// ---- The record type

static Lisp_Object hashtable_mark(Lisp_Object x, mark_function mark)
{
    const hashtable* table = as<hashtable>(x);
    if (table->weakness != hash_weakness::none)
        return nil; // the passes over weak tables decide what to keep
    mark(table->null_key_value);
    return table->harray;
}

static void hashtable_print(Lisp_Object x, Lisp_Object target, bool)
{
    constexpr const char* weakness[] = {
        "", "key-weak ", "value-weak ", "key-car-weak ", "value-car-weak ", "weak "};
    const hashtable* table = as<hashtable>(x);
    unsigned uid = table->header.uid;
    if (print_readably)
        signal_error_formatted("printing unreadable object #<hashtable 0x%x>", uid);
    char text[150];
    print_bytes(text,
                std::snprintf(text, sizeof text, "#<%shashtable %d/%d 0x%x>",
                              weakness[int(table->weakness)], table->fullness,
                              as_vector(table->harray).size / 2, uid),
                target);
}

constinit record_type_pair hashtable::type{{.type_name = "hashtable",
                                            .mark_method = hashtable_mark,
                                            .print_method = hashtable_print,
                                            .fixed_size = sizeof(hashtable)}};

// ---- For native code

Lisp_Object new_hashtable(int size, hash_weakness weakness, hash_test test)
{
    Lisp_Object vector = new_vector_filled(2 * open_hash_table_prime_size(size), box_int(0));
    hashtable* table = new_lcrecord_of<hashtable>();
    table->test = test;
    table->null_key_value = unbound_marker;
    table->harray = vector;
    table->weakness = weakness;
    table->next_weak = unbound_marker;
    if (weakness != hash_weakness::none) {
        table->next_weak = weak_tables;
        weak_tables = to_lisp(table);
    }
    return to_lisp(table);
}

// (gethash KEY TABLE &optional DEFAULT)
// Return the value for KEY in TABLE, or DEFAULT if there is none.
Lisp_Object gethash(Lisp_Object key, Lisp_Object x, Lisp_Object default_value)
{
    const hashtable* table = gc_in_progress ? as<hashtable>(x) : table_argument(x);
    uint32_t value;
    return open_hash_table_lookup(key.word, view_of(table), &value) ? Lisp_Object{value}
                                                                    : default_value;
}

// (puthash KEY VALUE TABLE)
// Make VALUE the value for KEY in TABLE.
// Return VALUE.
Lisp_Object puthash(Lisp_Object key, Lisp_Object value, Lisp_Object x)
{
    hashtable* table = table_argument(x);
    gc_protect guard(key, value, x);
    open_hash_table view = view_of(table);
    open_hash_table_put(key.word, value.word, view);
    write_back(table, view);
    return value;
}

// (remhash KEY TABLE)
// Remove KEY from TABLE.
// Return nil.
Lisp_Object remhash(Lisp_Object key, Lisp_Object x)
{
    hashtable* table = table_argument(x);
    open_hash_table view = view_of(table);
    open_hash_table_remove(key.word, view);
    write_back(table, view);
    return nil;
}

void hashtable_map_c(void (*function)(Lisp_Object, Lisp_Object, void*), Lisp_Object table,
                     void* data)
{
    open_hash_table_map(view_of(as<hashtable>(table)),
                        [=](uint32_t key, uint32_t value) { function({key}, {value}, data); });
}

void hashtable_remove_if_c(bool (*predicate)(Lisp_Object, Lisp_Object, void*), Lisp_Object x,
                           void* data)
{
    hashtable* table = as<hashtable>(x);
    open_hash_table view = view_of(table);
    open_hash_table_map_remove(
        view, [=](uint32_t key, uint32_t value) { return predicate({key}, {value}, data); });
    table->null_key_value =
        view.null_key_present ? Lisp_Object{view.null_key_value} : unbound_marker;
}

// ---- The collector's passes over weak tables

template <class Function> static void each_weak_table(Function function)
{
    for (Lisp_Object x = weak_tables; x != nil; x = as<hashtable>(x)->next_weak)
        function(x, as<hashtable>(x));
}

// Whether the entry must be kept, given what the collector has marked so far.
static bool entry_stays(hash_weakness weakness, Lisp_Object key, Lisp_Object value,
                        bool (*is_marked)(Lisp_Object))
{
    switch (weakness) {
    case hash_weakness::key:
        return is_marked(key);
    case hash_weakness::value:
        return is_marked(value);
    case hash_weakness::key_car:
        return !is_cons(key) || is_marked({car_of(key).word & ~mark_bit});
    case hash_weakness::value_car:
        return !is_cons(value) || is_marked({car_of(value).word & ~mark_bit});
    default:
        return false;
    }
}

bool weak_hashtables_mark_reachable(bool (*is_marked)(Lisp_Object), mark_function mark)
{
    bool marked_any = false;
    auto mark_new = [&](Lisp_Object x) {
        if (!is_marked(x)) {
            mark(x);
            marked_any = true;
        }
    };
    each_weak_table([&](Lisp_Object x, hashtable* table) {
        if (!is_marked(x))
            return;
        open_hash_table_map(view_of(table), [&](uint32_t key, uint32_t value) {
            if (entry_stays(table->weakness, {key}, {value}, is_marked)) {
                mark_new({key});
                mark_new({value});
            }
        });
        // Mark the vector, but not its contents. A marked vector has its size complemented.
        int32_t& size = as_vector(table->harray).size;
        if (size >= 0) {
            size = ~size;
            marked_any = true;
        }
    });
    return marked_any;
}

void weak_hashtables_prune(bool (*is_marked)(Lisp_Object))
{
    for (Lisp_Object* link = &weak_tables; *link != nil;) {
        Lisp_Object x = *link;
        if (!is_marked(x)) {
            *link = as<hashtable>(x)->next_weak;
            continue;
        }
        hashtable_remove_if_c(
            [](Lisp_Object key, Lisp_Object value, void* test) {
                auto marked = reinterpret_cast<bool (*)(Lisp_Object)>(test);
                return !marked(key) || !marked(value);
            },
            x, reinterpret_cast<void*>(is_marked));
        link = &as<hashtable>(x)->next_weak;
    }
}

// ---- Primitives

// (hashtablep OBJECT)
// Return t if OBJECT is a hash table.
static Lisp_Object hashtablep(Lisp_Object x)
{
    return box_bool(is<hashtable>(x));
}

static hash_test test_argument(Lisp_Object test)
{
    check_symbol(test);
    if (test == nil || test == symbols.eql)
        return hash_test::eql;
    if (test == symbols.eq)
        return hash_test::eq;
    if (test == symbols.equal)
        return hash_test::equal;
    signal_error_with_object("Invalid hashtable test fun", test);
}

template <hash_weakness weakness>
static Lisp_Object make_hashtable(Lisp_Object size, Lisp_Object test)
{
    check_natnum(size);
    return new_hashtable(unbox_int(size), weakness, test_argument(test));
}

// (copy-hashtable TABLE)
// Return a new hash table with the contents of TABLE.
static Lisp_Object copy_hashtable(Lisp_Object x)
{
    const hashtable* from = table_argument(x);
    Lisp_Object result = new_hashtable(0, from->weakness, from->test);
    hashtable* to = as<hashtable>(result);
    open_hash_table view = view_of(to);
    copy_hash(view, view_of(from));
    write_back(to, view);
    return result;
}

// (clrhash TABLE)
// Remove everything from TABLE.
// Return nil.
static Lisp_Object clrhash(Lisp_Object x)
{
    hashtable* table = table_argument(x);
    open_hash_table view = view_of(table);
    open_hash_table_clear(view);
    write_back(table, view);
    return nil;
}

// (hashtable-fullness TABLE)
// Return about how many keys TABLE has.
// The key 0 is not counted. A removed key is still counted until the table grows.
static Lisp_Object hashtable_fullness(Lisp_Object x)
{
    return box_int(table_argument(x)->fullness);
}

static void check_function(Lisp_Object x)
{
    Lisp_Object f = x == nil ? nil : follow_function_indirection(x, true);
    bool is_list_function =
        is_cons(f) && (car_of(f) == symbols.lambda || car_of(f) == symbols.autoload);
    if (f != nil && !is<subr>(f) && !is<compiled_function>(f) && !is_list_function)
        signal_condition_noreturn(errors.invalid_function, list_of_one(x));
}

// (maphash FUNCTION TABLE)
// Call FUNCTION with each key and value of TABLE.
// Return nil.
static Lisp_Object maphash(Lisp_Object function, Lisp_Object x)
{
    check_function(function);
    // If FUNCTION makes the table grow, the table gets a new vector, but this loop still reads the old one.
    // Therefore protect the old one too.
    open_hash_table view = view_of(table_argument(x));
    Lisp_Object entries = as<hashtable>(x)->harray;
    gc_protect guard(function, x, entries);
    open_hash_table_map(
        view, [&](uint32_t key, uint32_t value) { call_lisp_2(function, {key}, {value}); });
    return nil;
}

constinit primitive hash_table_primitives[] = {
    {"hashtablep", hashtablep},
    // (make-hashtable SIZE &optional TEST)
    // Return a new hash table with room for SIZE keys.
    // TEST is `eq', `eql' (the default) or `equal', and compares keys.
    {"make-hashtable", make_hashtable<hash_weakness::none>, required(1)},
    // (make-weak-hashtable SIZE &optional TEST)
    // Like `make-hashtable', but an entry is removed when its key or its value is used nowhere else.
    {"make-weak-hashtable", make_hashtable<hash_weakness::both>, required(1)},
    // (make-key-weak-hashtable SIZE &optional TEST)
    // Like `make-hashtable', but an entry is removed when its key is used nowhere else.
    {"make-key-weak-hashtable", make_hashtable<hash_weakness::key>, required(1)},
    // (make-value-weak-hashtable SIZE &optional TEST)
    // Like `make-hashtable', but an entry is removed when its value is used nowhere else.
    {"make-value-weak-hashtable", make_hashtable<hash_weakness::value>, required(1)},
    {"copy-hashtable", copy_hashtable},
    {"gethash", gethash, required(2)},
    {"puthash", puthash},
    {"remhash", remhash},
    {"clrhash", clrhash},
    {"hashtable-fullness", hashtable_fullness},
    {"maphash", maphash},
};

void register_symbols_elhash()
{
    define_symbol_globals(symbols);
    define_primitives(hash_table_primitives);
}

void register_variables_elhash()
{
    weak_tables = nil;
}
