// Allocates Lisp objects. Small objects of the same type share a block. Each vector, bit vector and record with an
// lcrecord_head has its own.

#include "core/allocate.hpp"

#include "core/errors.hpp"
#include "core/heap.hpp"
#include "core/pure_space.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/typed_blocks.hpp"
#include "core/variables.hpp"
#include "lisp/catch.hpp"
#include "lisp/loader.hpp"
#include "lisp/reader.hpp"

#include <algorithm>
#include <cstdlib>
#include <new>

int bytes_consed_since_gc;
int gc_cons_threshold = 500000, gc_extra_distance;

constinit typed_blocks<lisp_cons, 255> cons_blocks;
constinit typed_blocks<lisp_float, 170> float_blocks;
constinit typed_blocks<lisp_string, 127> string_blocks;
constinit typed_blocks<lisp_symbol, 85> symbol_blocks;
constinit typed_blocks<marker, 85> marker_blocks;
constinit typed_blocks<extent, 72> extent_blocks;
constinit typed_blocks<compiled_function, 63> compiled_function_blocks;

constinit low_ptr<lcrecord_head> lcrecord_chain;
constinit Lisp_Object vector_chain{0}, bit_vector_chain{0};
constinit uint32_t lcrecord_uid_counter = 259;

// ---- Native memory

// The end of the arena is reserved. Each time memory is exhausted, half of the reserve is released, so that
// the user can still save, and delete large objects.
constexpr size_t full_reserve = 4 << 20;
constexpr size_t room_for_a_condition = 16 << 10;
static size_t reserve = full_reserve;

bool memory_reserve_is_whole()
{
    return reserve == full_reserve;
}

void give_out_memory_reserve()
{
    reserve = 0;
}

void restore_memory_reserve()
{
    if (arena_room() >= 4 * full_reserve)
        reserve = full_reserve;
}

size_t arena_room_before_reserve()
{
    size_t room = arena_room();
    return room > reserve ? room - reserve : 0;
}

static Lisp_Object memory_exhausted_message;

void signal_memory_exhausted()
{
    make_collection_due();
    if (arena_room() < room_for_a_condition && initialized) {
        if (noninteractive)
            print_to_stderr("Memory exhausted\n");
        throw_to(intern_zstring("top-level"), t);
    }
    reserve /= 2;
    Lisp_Object values = intern_zstring("values");
    if (symbol_current_value(values) != unbound_marker)
        set(values, nil);
    set(intern_zstring("command-history"), nil);
    signal_condition_noreturn(errors.error, list_of_one(memory_exhausted_message));
}

static void* checked(void* block, size_t size)
{
    if (!block && size != 0)
        signal_memory_exhausted();
    return block;
}

static void check_arena_room(size_t size)
{
    if (arena_room() < reserve + size)
        signal_memory_exhausted();
}

void* checked_malloc(size_t size)
{
    check_arena_room(0);
    return checked(std::malloc(size), size);
}
void* checked_malloc_zeroed(size_t size)
{
    check_arena_room(0);
    return checked(std::calloc(size, 1), size);
}
void* checked_realloc(void* block, size_t size)
{
    check_arena_room(0);
    return checked(std::realloc(block, size), size);
}
void checked_free(void* block)
{
    heap_free(block);
}

#ifndef __SANITIZE_ADDRESS__
// The standard library's containers allocate with this, so they also signal "Memory exhausted".
void* operator new(size_t size)
{
    return checked_malloc(std::max(size, size_t(1)));
}
void* operator new(size_t size, const std::nothrow_t&) noexcept
{
    return std::malloc(size);
}
void operator delete(void* block) noexcept
{
    std::free(block);
}
void operator delete(void* block, size_t) noexcept
{
    std::free(block);
}
#endif

char* checked_strdup(const char* text)
{
    size_t size = std::strlen(text) + 1;
    return static_cast<char*>(std::memcpy(checked_malloc(size), text, size));
}

void* alloc_lisp_memory(size_t size)
{
    check_arena_room(size);
    return checked(arena_malloc(size), size);
}

// ---- Conses and lists

// (cons CAR CDR)
// Return a new pair of CAR and CDR.
Lisp_Object cons(Lisp_Object car, Lisp_Object cdr)
{
    lisp_cons* cell = cons_blocks.take();
    *cell = {car, cdr};
    return make_pointer(cell, lisp_tag::cons);
}

Lisp_Object transient_cons(Lisp_Object car, Lisp_Object cdr)
{
    return cons(car, cdr);
}

Lisp_Object list_of_one(Lisp_Object a)
{
    return cons(a, nil);
}
Lisp_Object list_of_two(Lisp_Object a, Lisp_Object b)
{
    return cons(a, list_of_one(b));
}
Lisp_Object list_of_three(Lisp_Object a, Lisp_Object b, Lisp_Object c)
{
    return cons(a, list_of_two(b, c));
}
Lisp_Object list_of_four(Lisp_Object a, Lisp_Object b, Lisp_Object c, Lisp_Object d)
{
    return cons(a, list_of_three(b, c, d));
}
Lisp_Object list_of_six(Lisp_Object a, Lisp_Object b, Lisp_Object c, Lisp_Object d, Lisp_Object e,
                        Lisp_Object f)
{
    return cons(a, cons(b, list_of_four(c, d, e, f)));
}
Lisp_Object prepend_two(Lisp_Object a, Lisp_Object b, Lisp_Object tail)
{
    return cons(a, cons(b, tail));
}

void release_cons(Lisp_Object cell)
{
    cons_blocks.release(&as_cons(cell));
}

Lisp_Object release_list(Lisp_Object list)
{
    while (is_cons(list)) {
        Lisp_Object rest = cdr_of(list);
        release_cons(list);
        list = rest;
    }
    return list;
}

void release_alist(Lisp_Object alist)
{
    for (Lisp_Object tail = alist; is_cons(tail); tail = cdr_of(tail))
        release_cons(car_of(tail));
    release_list(alist);
}

// ---- Floats, symbols, markers, extents

Lisp_Object box_float(double value)
{
    lisp_float* record = float_blocks.take();
    record->head.type = &lisp_float::type.type;
    record->set(value);
    return to_lisp(record);
}

// (make-symbol NAME)
// Return a new symbol named NAME that is in no obarray; its value and function are void.
Lisp_Object make_symbol(Lisp_Object name)
{
    check_string(name);
    lisp_symbol* record = symbol_blocks.take();
    *record = {
        {&lisp_symbol::type.type}, nullptr, &as_string(name), unbound_marker, unbound_marker, nil};
    return to_lisp(record);
}

Lisp_Object transient_marker()
{
    marker* record = marker_blocks.take();
    *record = {{&marker::type.type}, nullptr, nullptr, nullptr, 0, 0};
    return to_lisp(record);
}

// What a new marker adds to bytes_consed_since_gc. It is so much that some thousands of new markers cause a
// collection: until unused markers are collected, they slow down each change of their buffer.
static int bytes_counted_for_marker()
{
    int distance = std::max(0, gc_cons_threshold + gc_extra_distance);
    return distance / std::max(4096, marker_blocks.live_count);
}

// (make-marker)
// Return a new marker that points nowhere.
Lisp_Object make_marker()
{
    bytes_consed_since_gc += bytes_counted_for_marker();
    return transient_marker();
}

void note_marker_released()
{
    bytes_consed_since_gc = std::max(0, bytes_consed_since_gc - bytes_counted_for_marker());
}

Lisp_Object new_extent_record()
{
    extent* record = extent_blocks.take();
    *record = {{&extent::type.type}, -1, -1, nil, nil, {}, nil};
    record->flags.end_open = record->flags.detachable = 1;
    return to_lisp(record);
}

// ---- Vectors

Lisp_Object new_vector_filled(int count, Lisp_Object init)
{
    while (count < 0)
        count = unbox_int(signal_wrong_type_continuable(predicates.natnump, box_int(count)));
    size_t size = sizeof(lisp_vector) + (size_t(count) + 1) * sizeof(Lisp_Object);
    lisp_vector* record = static_cast<lisp_vector*>(alloc_lisp_memory(size));
    record->size = count;
    for (int i = 0; i < count; ++i)
        record->contents[i] = init;
    Lisp_Object result = make_pointer(record, lisp_tag::vector);
    record->contents[count] = vector_chain;
    vector_chain = result;
    bytes_consed_since_gc += int(size);
    return result;
}

Lisp_Object vector_of_one(Lisp_Object a)
{
    return new_vector_filled(1, a);
}

Lisp_Object vector_of_three(Lisp_Object a, Lisp_Object b, Lisp_Object c)
{
    Lisp_Object elements[] = {a, b, c};
    return vector(3, elements);
}

static lisp_bit_vector* new_bit_vector(int length)
{
    size_t size = sizeof(lisp_bit_vector) + size_t(length + 31) / 32 * sizeof(uint32_t);
    lisp_bit_vector* record = static_cast<lisp_bit_vector*>(alloc_lisp_memory(size));
    record->head.type = &lisp_bit_vector::type.type;
    record->next = bit_vector_chain;
    record->size = length;
    std::memset(record->bits, 0, size_t(record->words()) * sizeof(uint32_t));
    bit_vector_chain = to_lisp(record);
    bytes_consed_since_gc += int(size);
    return record;
}

Lisp_Object new_bit_vector_filled(int length, int bit)
{
    lisp_bit_vector* record = new_bit_vector(length);
    if (bit) {
        std::memset(record->bits, 0xff, size_t(record->words()) * sizeof(uint32_t));
        // Clear the unused bits, because comparing and hashing use whole words.
        if (length % 32 != 0)
            record->bits[record->words() - 1] = (1U << length % 32) - 1;
    }
    return to_lisp(record);
}

Lisp_Object bit_vector_from_bytes(const unsigned char* bytes, int length)
{
    lisp_bit_vector* record = new_bit_vector(length);
    for (int i = 0; i < length; ++i)
        record->set(i, bytes[i] != 0);
    return to_lisp(record);
}

// ---- Records with an lcrecord_head

lcrecord_head* new_lcrecord(size_t size, const record_type_pair& type)
{
    lisp_assert(size > 0);
    lisp_assert(type.type.fixed_size == 0 ? type.type.size_method != nullptr
                                          : size_t(type.type.fixed_size) == size);
    lcrecord_head* record = static_cast<lcrecord_head*>(alloc_lisp_memory(size));
    record->head.type = &type.type;
    record->next = lcrecord_chain;
    record->uid = lcrecord_uid_counter++;
    record->free = 0;
    lcrecord_chain = record;
    bytes_consed_since_gc += int(size);
    return record;
}

// Records of one type and size that can be freed and reused without a collection. The free ones are linked by
// the word after their header.
struct lcrecord_list {
    lcrecord_head header;
    Lisp_Object free;
    int size;
    const record_type_pair* implementation;
    static record_type_pair type;
};

static Lisp_Object& next_free(Lisp_Object record)
{
    return *reinterpret_cast<Lisp_Object*>(as<lcrecord_head>(record) + 1);
}

// Marks the free records, but not their fields.
static Lisp_Object lcrecord_list_mark(Lisp_Object list, mark_function)
{
    for (Lisp_Object r = as<lcrecord_list>(list)->free; r != nil; r = next_free(r))
        as<lcrecord_head>(r)->head.type = &as<lcrecord_list>(list)->implementation->marked;
    return nil;
}

void print_internal_object(Lisp_Object record, Lisp_Object target, bool escape);

constinit record_type_pair lcrecord_list::type{{.type_name = "lcrecord-list",
                                                .mark_method = lcrecord_list_mark,
                                                .print_method = print_internal_object,
                                                .fixed_size = sizeof(lcrecord_list)}};

Lisp_Object new_lcrecord_list(size_t size, const record_type_pair& type)
{
    lcrecord_list* list = new_lcrecord_of<lcrecord_list>();
    list->free = nil;
    list->size = int(size);
    list->implementation = &type;
    return to_lisp(list);
}

Lisp_Object alloc_from_lcrecord_list(Lisp_Object list)
{
    lcrecord_list* recycled = as<lcrecord_list>(list);
    if (recycled->free == nil)
        return to_lisp(new_lcrecord(size_t(recycled->size), *recycled->implementation));
    Lisp_Object record = recycled->free;
    recycled->free = next_free(record);
    as<lcrecord_head>(record)->free = 0;
    return record;
}

void free_to_lcrecord_list(Lisp_Object list, Lisp_Object record)
{
    lcrecord_list* recycled = as<lcrecord_list>(list);
    if (auto finalize = recycled->implementation->type.finalize_method)
        finalize(as<lcrecord_head>(record), false);
    as<lcrecord_head>(record)->free = 1;
    next_free(record) = recycled->free;
    recycled->free = record;
}

// ---- Primitives

static int natnum_argument(Lisp_Object length)
{
    while (!is_integer(length) || unbox_int(length) < 0)
        length = signal_wrong_type_continuable(predicates.natnump, length);
    return unbox_int(length);
}

static int bit_argument(Lisp_Object bit)
{
    if (bit != box_int(0) && bit != box_int(1))
        signal_wrong_type(predicates.bitp, bit);
    return unbox_int(bit);
}

// (list &rest ARGUMENTS)
// Return a new list of the arguments.
Lisp_Object list(int count, Lisp_Object* arguments)
{
    Lisp_Object result = nil;
    while (count > 0)
        result = cons(arguments[--count], result);
    return result;
}

// (make-list LENGTH INIT)
// Return a new list of LENGTH elements, each INIT.
static Lisp_Object make_list(Lisp_Object length, Lisp_Object init)
{
    check_natnum(length);
    Lisp_Object result = nil;
    for (int i = unbox_int(length); i > 0; --i)
        result = cons(init, result);
    return result;
}

// (make-vector LENGTH INIT)
// Return a new vector of LENGTH elements, each INIT.
static Lisp_Object make_vector(Lisp_Object length, Lisp_Object init)
{
    return new_vector_filled(natnum_argument(length), init);
}

// (vector &rest ARGUMENTS)
// Return a new vector of the arguments.
Lisp_Object vector(int count, Lisp_Object* arguments)
{
    Lisp_Object result = new_vector_filled(count, nil);
    for (int i = 0; i < count; ++i)
        as_vector(result).contents[i] = arguments[i];
    return result;
}

// (make-bit-vector LENGTH INIT)
// Return a new bit vector of LENGTH bits, each INIT (0 or 1).
static Lisp_Object make_bit_vector(Lisp_Object length, Lisp_Object init)
{
    int count = natnum_argument(length);
    return new_bit_vector_filled(count, bit_argument(init));
}

// (bit-vector &rest BITS)
// Return a new bit vector of the arguments, each 0 or 1.
static Lisp_Object bit_vector(int count, Lisp_Object* arguments)
{
    for (int i = 0; i < count; ++i)
        bit_argument(arguments[i]);
    lisp_bit_vector* record = new_bit_vector(count);
    for (int i = 0; i < count; ++i)
        record->set(i, unbox_int(arguments[i]));
    return to_lisp(record);
}

static void fill_compiled_function(compiled_function* record)
{
    *record = {{&compiled_function::type.type}, 0, {}, box_int(0), box_int(0), nil, nil, nil};
}

Lisp_Object alloc_compiled_function(bool in_pure)
{
    compiled_function* record = nullptr;
    if (in_pure)
        record = static_cast<compiled_function*>(take_pure_record(sizeof(compiled_function)));
    if (!record)
        record = compiled_function_blocks.take();
    fill_compiled_function(record);
    return to_lisp(record);
}

static void check_byte_code_arguments(Lisp_Object arglist, Lisp_Object instructions,
                                      Lisp_Object constants, Lisp_Object stack_depth)
{
    check_list(arglist);
    if (is_cons(instructions)) { // not loaded yet: (FILE . POSITION)
        check_string(car_of(instructions));
        check_integer(cdr_of(instructions));
        if (constants != nil)
            check_vector(constants);
    } else {
        check_string(instructions);
        check_vector(constants);
    }
    check_natnum(stack_depth);
}

// A new function is annotated with the name that it is defined with, or else with the file being loaded.
static Lisp_Object function_annotation()
{
    if (pending_function_annotation != nil)
        return purecopy(pending_function_annotation);
    return loaded_file_annotation();
}

// (make-byte-code ARGLIST INSTRUCTIONS CONSTANTS STACK-DEPTH &optional DOC INTERACTIVE)
// Return a compiled function made of these parts.
Lisp_Object make_byte_code(int count, Lisp_Object* arguments)
{
    if (count > 6)
        signal_condition_noreturn(errors.wrong_number_of_arguments,
                                  list_of_two(intern_zstring("make-byte-code"), box_int(count)));
    Lisp_Object arglist = arguments[0], instructions = arguments[1], constants = arguments[2];
    Lisp_Object doc = count > 4 ? arguments[4] : nil;
    Lisp_Object interactive = count > 5 ? arguments[5] : unbound_marker;
    check_byte_code_arguments(arglist, instructions, constants, arguments[3]);

    if (purify_flag) {
        arglist = purecopy(arglist);
        if (is_string(instructions))
            instructions = purecopy_counted(instructions, pure_row::byte_code_strings);
        doc = purecopy_counted(doc, pure_row::documentation_strings);
        if (interactive != unbound_marker)
            interactive = purecopy_counted(interactive, pure_row::interactive_strings);
        constants = purecopy_constants(constants);
    }

    Lisp_Object function = alloc_compiled_function(purify_flag);
    compiled_function* record = as<compiled_function>(function);
    record->stack_depth = uint16_t(unbox_int(arguments[3]));
    record->flags.documentationp = doc != nil;
    record->flags.interactivep = interactive != unbound_marker;
    record->instructions = instructions;
    record->constants = constants;
    record->arglist = arglist;
    record->annotation = function_annotation();
    if (record->flags.documentationp && record->flags.interactivep)
        record->doc_and_interactive =
            purify_flag ? cons_in_pure_space(doc, interactive) : cons(doc, interactive);
    else
        record->doc_and_interactive = record->flags.interactivep ? interactive : doc;
    return function;
}

constinit primitive allocation_primitives[] = {
    {"cons", cons},
    {"list", list},
    {"make-list", make_list},
    {"make-vector", make_vector},
    {"vector", vector},
    {"make-bit-vector", make_bit_vector},
    {"bit-vector", bit_vector},
    {"make-byte-code", make_byte_code, required(4)},
    {"make-symbol", make_symbol},
    {"make-marker", make_marker},
};

void define_allocation_primitives()
{
    define_primitives(allocation_primitives);
    register_static_root(&memory_exhausted_message);
    memory_exhausted_message = string_from_zstring("Memory exhausted");
}
