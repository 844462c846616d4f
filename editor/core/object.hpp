// The Lisp word and the records it points at.
//
// A Lisp_Object has 32 bits: the collector's mark (bit 31), a tag (28 to 30) and a 28-bit integer
// or address. So all Lisp storage, static records included, must lie below 2^28: the program is
// linked at fixed low addresses, and the heap is an arena after the program's data (heap.cpp).
#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

enum class lisp_tag : uint32_t { integer, record, cons, string, vector };

constexpr uint32_t mark_bit = 0x80000000;
constexpr uint32_t value_mask = 0x0fffffff;
constexpr int tag_shift = 28;
constexpr int most_positive_integer = 134217727;
constexpr int most_negative_integer = -134217728;

struct Lisp_Object {
    uint32_t word;

    // Lisp's `eq'.
    friend constexpr bool operator==(Lisp_Object a, Lisp_Object b) { return a.word == b.word; }

    // Reads only the three tag bits, so it also works on marked words, which the collector sees.
    constexpr lisp_tag tag() const { return lisp_tag((word >> tag_shift) & 7); }

    template <class T = void> T* address() const
    {
        return reinterpret_cast<T*>(uintptr_t(word & value_mask));
    }
};

// A pointer to an address below 2^28, in four bytes.
template <class T> class low_ptr {
    uint32_t bits = 0;

public:
    constexpr low_ptr() = default;
    constexpr low_ptr(std::nullptr_t) {}
    low_ptr(T* pointer) : bits(uint32_t(reinterpret_cast<uintptr_t>(pointer))) {}
    operator T*() const { return reinterpret_cast<T*>(uintptr_t(bits)); }
    T* operator->() const { return *this; }
    uint32_t raw() const { return bits; }
};

// ---- Integers (characters are integers too)

// Keeps the low 28 bits; larger values wrap.
constexpr Lisp_Object box_int(int64_t value)
{
    return {uint32_t(value) & value_mask};
}
constexpr int unbox_int(Lisp_Object x)
{
    return int32_t(x.word << 4) >> 4;
}
constexpr Lisp_Object box_char(unsigned char code)
{
    return {code};
}

constexpr bool has_tag(Lisp_Object x, lisp_tag tag)
{
    // The compiler makes shorter code from this than from x.tag() == tag.
    return (x.word & 7U << tag_shift) == uint32_t(tag) << tag_shift;
}
constexpr bool is_integer(Lisp_Object x)
{
    return has_tag(x, lisp_tag::integer);
}
constexpr bool is_cons(Lisp_Object x)
{
    return has_tag(x, lisp_tag::cons);
}
constexpr bool is_string(Lisp_Object x)
{
    return has_tag(x, lisp_tag::string);
}
constexpr bool is_vector(Lisp_Object x)
{
    return has_tag(x, lisp_tag::vector);
}
constexpr bool is_record(Lisp_Object x)
{
    return has_tag(x, lisp_tag::record);
}

inline Lisp_Object make_pointer(const void* address, lisp_tag tag)
{
    return {uint32_t(reinterpret_cast<uintptr_t>(address)) | uint32_t(tag) << tag_shift};
}

// ---- Record types

// Marks a value. A mark method calls it on every field but one, and returns that one: the caller marks it.
using mark_function = void (*)(Lisp_Object);

struct record_type {
    const char* type_name = nullptr;
    Lisp_Object (*mark_method)(Lisp_Object record, mark_function mark) = nullptr;
    void (*print_method)(Lisp_Object record, Lisp_Object target, bool escape) = nullptr;
    void (*finalize_method)(void* record, bool for_disksave) = nullptr;
    bool (*equal_method)(Lisp_Object first, Lisp_Object second, int depth) = nullptr;
    uint32_t (*hash_method)(Lisp_Object record, int depth) = nullptr;
    Lisp_Object (*getprop_method)(Lisp_Object record, Lisp_Object property) = nullptr;
    bool (*putprop_method)(Lisp_Object record, Lisp_Object property, Lisp_Object value) = nullptr;
    bool (*remprop_method)(Lisp_Object record, Lisp_Object property) = nullptr;
    Lisp_Object (*plist_method)(Lisp_Object record) = nullptr;
    int fixed_size = 0; // 0: size_method returns the size
    int (*size_method)(const void* record) = nullptr;
    int* type_index_cell = nullptr; // filled in by record_type_pair
    bool is_basic = false;          // its records begin with record_head, not lcrecord_head
};

// Never called. The collector recognizes marked records by this finalize method (see record_type_pair).
void marked_twin_sentinel(void* record, bool for_disksave);
// The mark method of types whose records are static data. It fails an assertion when called.
Lisp_Object never_marked_sentinel(Lisp_Object record, mark_function mark);

// A record type and its twin, `marked`. The garbage collector marks a record by changing its type to the twin, and
// later changes it back. The twin must directly follow the type in memory.
// Declare a pair as `constinit record_type_pair lisp_float::type{{.type_name = "float", ...}};'.
struct record_type_pair {
    record_type type;
    record_type marked;
    int type_index = -1;

    constexpr record_type_pair(record_type methods)
        : type(methods),
          marked{.finalize_method = marked_twin_sentinel, .is_basic = methods.is_basic}
    {
        type.type_index_cell = &type_index;
    }
};

struct record_head {
    low_ptr<const record_type> type;
};

struct lcrecord_head {
    record_head head;
    low_ptr<lcrecord_head> next;
    uint32_t uid : 31;
    uint32_t free : 1;
};

// True for marked records too, so it can be used during a collection.
inline bool record_has_type(Lisp_Object x, const record_type_pair& pair)
{
    if (!is_record(x))
        return false;
    const record_type* type = x.address<record_head>()->type;
    return type == &pair.type || type == &pair.marked;
}

// Every record struct T has its type as the static member T::type.
template <class T> bool is(Lisp_Object x)
{
    return record_has_type(x, T::type);
}
template <class T> T* as(Lisp_Object x)
{
    return x.address<T>();
}
template <class T> Lisp_Object to_lisp(const T* record)
{
    return make_pointer(record, lisp_tag::record);
}

// ---- The core kinds of object

struct lisp_cons {
    Lisp_Object car, cdr;
};

// A large text can lie outside the arena (see heap.hpp), so `data' is a full pointer. `size' is -1
// in a free lisp_string.
struct lisp_string {
    int32_t size;
    Lisp_Object plist; // bit 31 is the string's mark
    char* data;        // always followed by a NUL
};

// `size' is complemented while the vector is marked. A heap vector has one more word after its
// elements: the previously allocated vector.
struct lisp_vector {
    int32_t size;
    Lisp_Object contents[];
};

struct lisp_symbol {
    record_head head;
    low_ptr<lisp_symbol> next; // in the same bucket of the obarray
    low_ptr<lisp_string> name;
    Lisp_Object value;
    Lisp_Object function;
    Lisp_Object plist;
    static record_type_pair type;
};

// Floats are only 4-byte aligned in their blocks, so `value' needs accessors.
struct lisp_float {
    record_head head;
    char value[sizeof(double)];
    static record_type_pair type;

    double get() const
    {
        double result;
        std::memcpy(&result, value, sizeof result);
        return result;
    }
    void set(double number) { std::memcpy(value, &number, sizeof number); }
};

struct lisp_bit_vector {
    record_head head;
    Lisp_Object next; // the previously allocated one
    int32_t size;
    uint32_t bits[];
    static record_type_pair type;

    int words() const { return (size + 31) / 32; }
    bool get(int i) const { return bits[i / 32] >> (i % 32) & 1; }
    void set(int i, bool bit)
    {
        bits[i / 32] = (bits[i / 32] & ~(1U << (i % 32))) | uint32_t(bit) << (i % 32);
    }
};

struct compiled_function {
    record_head head;
    uint16_t stack_depth;
    struct {
        uint8_t documentationp : 1, interactivep : 1, domainp : 1;
    } flags;
    Lisp_Object instructions; // the byte codes, or (FILE . POSITION) until they are loaded
    Lisp_Object constants;
    Lisp_Object arglist;
    Lisp_Object doc_and_interactive;
    Lisp_Object annotation;
    static record_type_pair type;
};

struct buffer;

// A position that moves with the text around it (text/marker.hpp). Positions are stored as memory
// indices, which count the gap.
struct marker {
    record_head head;
    low_ptr<marker> next, previous; // in the buffer's chain
    low_ptr<buffer> owner;          // null: the marker points nowhere
    int32_t memory_index;
    int32_t insertion_type; // 1: the marker moves after text inserted at it
    static record_type_pair type;
};

enum class glyph_layout : uint32_t { text, outside_margin, inside_margin, whitespace };

// A range of text with properties (text/extent.hpp).
struct extent {
    record_head head;
    int32_t start, end; // -1: detached
    Lisp_Object object; // a buffer or string; nil: none; t: the extent is destroyed
    Lisp_Object face;
    struct flag_set {
        glyph_layout begin_glyph_layout : 2, end_glyph_layout : 2;
        uint32_t has_parent : 1, has_aux : 1, start_open : 1, end_open : 1, : 1, unique : 1,
            duplicable : 1, : 1, detachable : 1;
        bool operator==(const flag_set&) const = default;
    } flags;
    Lisp_Object plist; // if has_aux, the first element is the extent-auxiliary record
    static record_type_pair type;
};

inline lisp_cons& as_cons(Lisp_Object x)
{
    return *x.address<lisp_cons>();
}
inline lisp_string& as_string(Lisp_Object x)
{
    return *x.address<lisp_string>();
}
inline lisp_vector& as_vector(Lisp_Object x)
{
    return *x.address<lisp_vector>();
}
inline lisp_symbol& as_symbol(Lisp_Object x)
{
    return *x.address<lisp_symbol>();
}

inline bool is_symbol(Lisp_Object x)
{
    return is<lisp_symbol>(x);
}
inline bool is_float(Lisp_Object x)
{
    return is<lisp_float>(x);
}
inline double float_value(Lisp_Object x)
{
    return as<lisp_float>(x)->get();
}

// For known conses; `car' and `cdr' (data.hpp) check their argument.
inline Lisp_Object& car_of(Lisp_Object x)
{
    return as_cons(x).car;
}
inline Lisp_Object& cdr_of(Lisp_Object x)
{
    return as_cons(x).cdr;
}

// ---- The three distinguished objects

extern Lisp_Object nil, t;
extern Lisp_Object unbound_marker; // stands for a missing value or function definition

inline bool is_list(Lisp_Object x)
{
    return is_cons(x) || x == nil;
}
inline Lisp_Object box_bool(bool truth)
{
    return truth ? t : nil;
}
