// The collector marks everything reachable from the roots, the evaluator's stacks and the displays, removes
// dead entries from weak structures, and sweeps every kind of storage. Objects never move, but the texts of
// short strings do.

#include "core/collector.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/hash_tables.hpp"
#include "core/heap.hpp"
#include "core/memory_warning.hpp"
#include "core/pure_space.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/string_storage.hpp"
#include "core/symbols.hpp"
#include "core/typed_blocks.hpp"
#include "core/value_stack.hpp"
#include "core/weak_lists.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/format.hpp"
#include "text/buffer.hpp"
#include "text/marker.hpp"
#include "text/string_extents.hpp"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <sys/mman.h>
#include <utility>

gc_protect_frame* gc_protect_chain;
int gc_in_progress;
int gc_forbidden;

constexpr int most_roots = 1500;
static Lisp_Object* static_root_table[most_roots];
static int static_root_count;

extern const bool collect_at_every_call; // collect_when_due.cpp, or collect_always.cpp for tests

static Lisp_Object pre_gc_hook, post_gc_hook, gc_message;

static constinit struct {
    symbol_global pre_gc_hook{"pre-gc-hook"}, post_gc_hook{"post-gc-hook"},
        garbage_collecting{"garbage-collecting"};
} symbols;

void register_static_root(Lisp_Object* variable)
{
    lisp_assert(static_root_count < most_roots);
    static_root_table[static_root_count++] = variable;
}

void marked_twin_sentinel(void*, bool)
{
    lisp_assert(!"the marked twin of a type has no methods");
}

Lisp_Object never_marked_sentinel(Lisp_Object, mark_function)
{
    lisp_assert(!"records of this type are never marked");
    return nil;
}

// ---- Marking
//
// An object is marked first, then put on the mark stack until its contents are scanned. So each object is
// there at most once, and deeply nested data needs no native stack.
//
// Most of the time is spent waiting for memory, as objects are scattered. So an object is first prefetched,
// and scanned after a few others.

static Lisp_Object* mark_stack;
static Lisp_Object* mark_stack_top;
static bool draining;

constexpr unsigned ring_size = 16;
static constinit Lisp_Object prefetched[ring_size];
static unsigned oldest_prefetched;
constexpr Lisp_Object nothing = box_int(0);

void startup_mark_stack()
{
    // Room for every object: all have addresses below 2^28, and none is smaller than a cons.
    constexpr size_t size = (value_mask / sizeof(lisp_cons) + 1) * sizeof(Lisp_Object);
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED)
        exit_with_fatal_message("Cannot reserve memory for the collector\n");
    mark_stack = mark_stack_top = static_cast<Lisp_Object*>(memory);
}

static bool record_is_marked(const record_head* head)
{
    return head->type->finalize_method == marked_twin_sentinel;
}

// Marks X. Returns whether its contents must still be scanned.
static inline bool newly_marked(Lisp_Object x)
{
    switch (x.tag()) {
    case lisp_tag::integer:
        return false;
    case lisp_tag::cons: {
        lisp_cons& cell = as_cons(x);
        if (cell.car.word & mark_bit || is_pure_address(&cell))
            return false;
        cell.car.word |= mark_bit;
        return true;
    }
    case lisp_tag::record: {
        record_head* head = x.address<record_head>();
        if (is_pure_address(head) || record_is_marked(head))
            return false;
        const record_type* type = head->type;
        if (type->mark_method == never_marked_sentinel)
            return false;
        head->type = &reinterpret_cast<const record_type_pair*>(type)->marked;
        return type->mark_method != nullptr;
    }
    case lisp_tag::string: {
        lisp_string& string = as_string(x);
        if (is_pure_address(&string) || string.plist.word & mark_bit)
            return false;
        if (is_cons(string.plist))
            forget_extent_stack(car_of(string.plist));
        Lisp_Object plist = string.plist;
        string.plist.word |= mark_bit;
        return plist != nil;
    }
    case lisp_tag::vector: {
        lisp_vector& vector = as_vector(x);
        if (is_pure_address(&vector) || vector.size < 0)
            return false;
        vector.size = ~vector.size;
        return vector.size != ~0;
    }
    }
    lisp_assert(!"unknown tag");
    return false;
}

static inline void reach(Lisp_Object x)
{
    if (is_integer(x))
        return;
    __builtin_prefetch(x.address<void>());
    std::swap(x, prefetched[oldest_prefetched++ % ring_size]);
    if (newly_marked(x))
        *mark_stack_top++ = x;
}

static bool is_near(Lisp_Object x, Lisp_Object y)
{
    return std::abs(int64_t(x.word & value_mask) - int64_t(y.word & value_mask)) < 512;
}

static void mark_contents(Lisp_Object x)
{
    for (;;) {
        Lisp_Object last;
        switch (x.tag()) {
        case lisp_tag::cons:
            reach({car_of(x).word & ~mark_bit});
            last = cdr_of(x);
            break;
        case lisp_tag::string:
            last = {as_string(x).plist.word & ~mark_bit};
            break;
        case lisp_tag::vector: {
            const lisp_vector& vector = as_vector(x);
            int count = ~vector.size;
            for (int i = 0; i < count - 1; ++i)
                reach(vector.contents[i]);
            last = vector.contents[count - 1];
            break;
        }
        default: {
            const record_type* twin = x.address<record_head>()->type;
            last = (twin - 1)->mark_method(x, mark_lisp_value);
        }
        }
        if (!is_near(last, x)) {
            reach(last);
            return;
        }
        if (!newly_marked(last))
            return;
        x = last;
    }
}

static void mark_all_reached()
{
    draining = true;
    do {
        while (mark_stack_top > mark_stack)
            mark_contents(*--mark_stack_top);
        for (Lisp_Object& slot : prefetched)
            if (Lisp_Object x = std::exchange(slot, nothing); newly_marked(x))
                *mark_stack_top++ = x;
    } while (mark_stack_top > mark_stack);
    draining = false;
}

void mark_lisp_value(Lisp_Object x)
{
    reach(x);
    if (!draining)
        mark_all_reached();
}

void mark_list_conses_only(Lisp_Object list)
{
    while (is_cons(list) && !is_pure_object(list) && !(car_of(list).word & mark_bit)) {
        car_of(list).word |= mark_bit;
        list = cdr_of(list);
    }
    if (!is_cons(list))
        mark_lisp_value(list);
}

bool object_is_marked(Lisp_Object x)
{
    if (is_integer(x) || is_pure_object(x))
        return true;
    switch (x.tag()) {
    case lisp_tag::cons:
        return car_of(x).word & mark_bit;
    case lisp_tag::string:
        return as_string(x).plist.word & mark_bit;
    case lisp_tag::vector:
        return as_vector(x).size < 0;
    case lisp_tag::record: {
        const record_head* head = x.address<record_head>();
        return head->type->mark_method == never_marked_sentinel || record_is_marked(head);
    }
    default:
        lisp_assert(!"unknown tag");
        return false;
    }
}

bool object_is_dead(Lisp_Object x)
{
    if (is<extent>(x))
        return as<extent>(x)->object == t;
    return (is<buffer>(x) && !as<buffer>(x)->live()) || event_is_dead(x) ||
           display_object_is_dead(x);
}

static void mark_roots()
{
    draining = true;
    for (int i = 0; i < static_root_count; ++i)
        mark_lisp_value(*static_root_table[i]);
    for (gc_protect_frame* frame = gc_protect_chain; frame; frame = frame->next)
        for (int i = 0; i < frame->count; ++i)
            mark_lisp_value(frame->variables[i]);
    for (Lisp_Object* value = value_stack_base; value < value_stack_top; ++value)
        mark_lisp_value(*value);
    for (int i = 0; i < binding_stack_depth; ++i) {
        mark_lisp_value(binding_stack[i].symbol);
        mark_lisp_value(binding_stack[i].saved);
    }
    for (catch_frame* frame = catch_chain; frame; frame = frame->next) {
        mark_lisp_value(frame->tag);
        mark_lisp_value(frame->value);
    }
    for (backtrace_record* call = backtrace_chain; call; call = call->next) {
        mark_lisp_value(*call->function);
        int count = call->nargs < 0 ? 1 : call->nargs;
        for (int i = 0; i < count; ++i)
            mark_lisp_value(call->args[i]);
    }
    mark_profiling_table(mark_lisp_value);
    mark_all_reached();
}

static void process_weak_structures()
{
    while (weak_hashtables_mark_reachable(object_is_marked, mark_lisp_value) |
           weak_lists_mark_reachable(object_is_marked, mark_lisp_value)) {
    }
    weak_hashtables_prune(object_is_marked);
    weak_lists_prune(object_is_marked);
    sweep_specifier_chain(object_is_marked);
}

// ---- Sweeping

struct type_statistics {
    const record_type* type;
    int in_use, bytes_in_use, freed, bytes_freed, on_free_list;
};
constexpr int most_types = 128;
static type_statistics types[most_types];
static int type_count;

static type_statistics& statistics_of(const record_type* type)
{
    int& index = *type->type_index_cell;
    if (index < 0) {
        lisp_assert(type_count < most_types);
        index = type_count++;
        types[index] = {type, 0, 0, 0, 0, 0};
    }
    return types[index];
}

static int size_of_record(const record_type* type, const void* record)
{
    return type->fixed_size ? type->fixed_size : type->size_method(record);
}

static void sweep_lcrecords()
{
    for (int i = 0; i < type_count; ++i)
        types[i] = {types[i].type, 0, 0, 0, 0, 0};
    for (lcrecord_head* record = lcrecord_chain; record; record = record->next)
        if (!record_is_marked(&record->head) && !record->free)
            if (auto finalize = record->head.type->finalize_method)
                finalize(record, false);

    low_ptr<lcrecord_head>* link = &lcrecord_chain;
    while (lcrecord_head* record = *link) {
        if (record_is_marked(&record->head)) {
            record->head.type = record->head.type - 1;
            type_statistics& row = statistics_of(record->head.type);
            if (record->free) {
                ++row.on_free_list;
            } else {
                ++row.in_use;
                row.bytes_in_use += size_of_record(record->head.type, record);
            }
            link = &record->next;
        } else {
            type_statistics& row = statistics_of(record->head.type);
            ++row.freed;
            row.bytes_freed += size_of_record(record->head.type, record);
            *link = record->next;
            checked_free(record);
        }
    }
}

struct array_statistics {
    int count, length, bytes;
};
static array_statistics vectors, bit_vectors;
static string_statistics strings;
static block_counts events;

static void sweep_vectors()
{
    vectors = {};
    for (Lisp_Object* link = &vector_chain; *link != box_int(0);) {
        lisp_vector& vector = as_vector(*link);
        if (vector.size < 0) {
            vector.size = ~vector.size;
            ++vectors.count;
            vectors.length += vector.size;
            vectors.bytes +=
                int(sizeof(lisp_vector)) + (vector.size + 1) * int(sizeof(Lisp_Object));
            link = &vector.contents[vector.size];
        } else {
            *link = vector.contents[vector.size];
            checked_free(&vector);
        }
    }
}

static void sweep_bit_vectors()
{
    bit_vectors = {};
    for (Lisp_Object* link = &bit_vector_chain; *link != box_int(0);) {
        lisp_bit_vector* vector = as<lisp_bit_vector>(*link);
        if (record_is_marked(&vector->head)) {
            vector->head.type = &lisp_bit_vector::type.type;
            ++bit_vectors.count;
            bit_vectors.length += vector->size;
            bit_vectors.bytes += int(sizeof(lisp_bit_vector)) + vector->words() * 4;
            link = &vector->next;
        } else {
            *link = vector->next;
            checked_free(vector);
        }
    }
}

template <class Blocks, class Finalize> static void sweep_records(Blocks& blocks, Finalize finalize)
{
    blocks.sweep(
        [](auto* record) {
            if (!record_is_marked(&record->head))
                return false;
            record->head.type = record->head.type - 1;
            return true;
        },
        finalize);
}

static void sweep_everything()
{
    auto nothing = [](auto*) {};
    sweep_lcrecords();
    compact_string_text();
    strings = sweep_string_headers();
    cons_blocks.sweep(
        [](lisp_cons* cell) {
            if (!(cell->car.word & mark_bit))
                return false;
            cell->car.word &= ~mark_bit;
            return true;
        },
        nothing);
    sweep_vectors();
    sweep_bit_vectors();
    sweep_records(compiled_function_blocks, nothing);
    sweep_records(float_blocks, nothing);
    sweep_records(symbol_blocks, nothing);
    sweep_records(extent_blocks, nothing);
    sweep_records(marker_blocks, unlink_marker);
    events = sweep_event_records();
}

// ---- A collection

Lisp_Object restore_gc_forbidden(Lisp_Object saved)
{
    gc_forbidden = unbox_int(saved);
    return nil;
}

static void show_collecting(const char* ending)
{
    const char* text = is_string(gc_message) ? as_string(gc_message).data : "Garbage collecting";
    echo_area_show(selected_frame(), format_to_lisp_string("%s%s", text, ending),
                   symbols.garbage_collecting);
}

void make_collection_due()
{
    gc_extra_distance = 0;
    bytes_consed_since_gc = gc_cons_threshold + 1;
}

// The time for a collection grows with the heap. So a large heap is collected less often, as long as there
// is room.
static void set_next_distance()
{
    bytes_consed_since_gc = 0;
    if (gc_cons_threshold < 10000)
        gc_cons_threshold = 10000;
    int wanted = std::max(gc_cons_threshold, int(arena_use() / 4));
    int distance = std::min(wanted, std::max(int(arena_room_before_reserve() / 2), 100000));
    gc_extra_distance = collect_at_every_call ? -INT_MAX / 2 : distance - gc_cons_threshold;
}

void collect_garbage()
{
    int depth = binding_depth();
    if (gc_in_progress || gc_forbidden || preparing_for_armageddon)
        return;
    push_unwind_handler(restore_gc_forbidden, box_int(0));
    gc_forbidden = 1;
    run_hook_trapping_errors("Error in pre-gc-hook", symbols.pre_gc_hook);
    Lisp_Object frame = selected_frame(), old_pointer = nil;
    // To show anything, the editor must allocate memory. So show nothing when memory is short.
    bool show = !noninteractive && frame != nil && memory_reserve_is_whole();
    gc_protect guard(frame, old_pointer);
    if (show)
        old_pointer = show_collection_pointer(frame);
    if (show && old_pointer == nil)
        show_collecting("...");

    gc_in_progress = 1;
    empty_event_resource();
    remove_dead_specifier_locales();
    mark_roots();
    process_weak_structures();
    size_t use_before = arena_use();
    sweep_everything();
    if (constexpr size_t much = 16 << 20; use_before > arena_use() + much)
        give_back_free_memory();
    restore_memory_reserve();
    set_next_distance();
    gc_in_progress = 0;

    run_hook_trapping_errors("Error in post-gc-hook", symbols.post_gc_hook);
    if (old_pointer != nil)
        show_mouse_pointer(frame, old_pointer);
    else if (show && echo_area_clear(selected_frame(), symbols.garbage_collecting, false) == nil &&
             !selected_frame_asks()) // the message would hide the question
        show_collecting("... done");
    unwind_to_depth(depth);
    queue_memory_warning();
}

// ---- Statistics

static void push_statistic(Lisp_Object* list, const char* name, int value)
{
    *list = prepend_two(intern_zstring(name), box_int(value), *list);
}

static void push_type_statistics(Lisp_Object* list, const type_statistics& row)
{
    if (!row.bytes_in_use && !row.bytes_freed && !row.on_free_list)
        return;
    const char* type = row.type->type_name;
    const char* plural = type[std::strlen(type) - 1] == 's' ? "es" : "s";
    char name[200];
    auto push = [&](const char* format, int value) {
        std::snprintf(name, sizeof name, format, type, plural);
        push_statistic(list, name, value);
    };
    push("%s-storage", row.bytes_in_use);
    if (row.freed)
        push("%s%s-freed", row.freed);
    if (row.on_free_list)
        push("%s%s-on-free-list", row.on_free_list);
    push("%s%s-used", row.in_use);
}

static Lisp_Object storage_statistics()
{
    Lisp_Object list = nil;
    for (int i = 0; i < type_count; ++i)
        push_type_statistics(&list, types[i]);
    auto push_blocks = [&](const char* kind, const auto& blocks, int block_size) {
        char name[100];
        std::snprintf(name, sizeof name, "%s-storage", kind);
        push_statistic(&list, name, blocks.block_count * block_size);
        const char* plural = std::strcmp(kind, "cons") == 0 ? "es" : "s";
        std::snprintf(name, sizeof name, "%s%s-free", kind, plural);
        push_statistic(&list, name, blocks.free_count);
        std::snprintf(name, sizeof name, "%s%s-used", kind, plural);
        push_statistic(&list, name, blocks.live_count);
    };
    push_blocks("extent", extent_blocks, 2048);
    push_blocks("event", events, 1976);
    push_blocks("marker", marker_blocks, 2044);
    push_blocks("float", float_blocks, 2044);
    push_statistic(&list, "string-header-storage", string_blocks.block_count * 2044);
    push_statistic(&list, "long-strings-total-length", int(strings.bytes - strings.short_bytes));
    push_statistic(&list, "short-string-storage", strings.text_blocks * 8192);
    push_statistic(&list, "short-strings-total-length", int(strings.short_bytes));
    push_statistic(&list, "strings-free", strings.free);
    push_statistic(&list, "long-strings-used", strings.live - strings.short_count);
    push_statistic(&list, "short-strings-used", strings.short_count);
    push_blocks("compiled-function", compiled_function_blocks, 2020);
    push_statistic(&list, "vector-storage", vectors.bytes);
    push_statistic(&list, "vectors-total-length", vectors.length);
    push_statistic(&list, "vectors-used", vectors.count);
    push_statistic(&list, "bit-vector-storage", bit_vectors.bytes);
    push_statistic(&list, "bit-vectors-total-length", bit_vectors.length);
    push_statistic(&list, "bit-vectors-used", bit_vectors.count);
    push_blocks("symbol", symbol_blocks, 2044);
    push_blocks("cons", cons_blocks, 2044);
    return list;
}

template <class Blocks> static Lisp_Object used_and_free(const Blocks& blocks)
{
    return cons(box_int(blocks.live_count), box_int(blocks.free_count));
}

// (garbage-collect)
// Reclaim the storage of Lisp objects that are not in use.
// Return ((CONSES-USED . CONSES-FREE) (SYMBOLS-USED . SYMBOLS-FREE)
// (MARKERS-USED . MARKERS-FREE) STRING-BYTES VECTOR-ELEMENTS PLIST); PLIST
// has more statistics for each kind of storage.
Lisp_Object garbage_collect()
{
    if (purify_flag && pure_space_overflowed())
        return nil;
    collect_garbage();
    return list_of_six(used_and_free(cons_blocks), used_and_free(symbol_blocks),
                       used_and_free(marker_blocks), box_int(strings.bytes),
                       box_int(vectors.length), storage_statistics());
}

// (consing-since-gc)
// Return the number of bytes of Lisp storage allocated since the last collection.
static Lisp_Object consing_since_gc()
{
    return box_int(bytes_consed_since_gc);
}

// (memory-limit)
// Return the address of the end of the heap, divided by 1024.
static Lisp_Object memory_limit()
{
    return box_int(int64_t(reinterpret_cast<uintptr_t>(current_break()) / 1024));
}

// ---- Start-up

constinit primitive collector_primitives[] = {
    {"garbage-collect", garbage_collect, interactive("")},
    {"consing-since-gc", consing_since_gc, interactive("")},
    {"memory-limit", memory_limit, interactive("")},
};

constinit forwarded_variable collector_variables[] = {
    // *The number of bytes of Lisp storage to allocate between two collections.
    // A large heap is collected less often.
    {"gc-cons-threshold", gc_cons_threshold},
    // The number of bytes of pure space in use.
    {"pure-bytes-used", pure_bytes_used},
    // Non-nil while constants are copied into pure space.
    {"purify-flag", purify_flag},
    // Functions to run before each collection.
    // They must not start a collection or allocate much.
    {"pre-gc-hook", pre_gc_hook},
    // Functions to run after each collection.
    {"post-gc-hook", post_gc_hook},
    // The text that the echo area shows during a collection.
    {"gc-message", gc_message},
};

void early_setup_alloc()
{
    early_setup_pure_space();
    early_setup_string_storage();
    static_root_count = 0;
    gc_protect_chain = nullptr;
    gc_forbidden = 0;
    gc_cons_threshold = 500000;
}

void reinit_after_dump_alloc()
{
    gc_protect_chain = nullptr;
}

void register_symbols_alloc()
{
    define_symbol_globals(symbols);
    define_allocation_primitives();
    define_string_storage_primitives();
    define_pure_space_primitives();
    define_primitives(collector_primitives);
}

void register_variables_alloc()
{
    pre_gc_hook = post_gc_hook = nil;
    static const char text[] = "Garbage collecting";
    gc_message = pure_string_from_bytes(text, sizeof text - 1, nil, true);
    define_forwarded_variables(collector_variables);
}
