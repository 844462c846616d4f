// Printing, comparing and hashing bit vectors.

#include "core/hash_tables.hpp"
#include "core/object.hpp"
#include "lisp/print_targets.hpp"
#include "lisp/printer.hpp"

#include <algorithm>
#include <string>

static size_t byte_count(const lisp_bit_vector* v)
{
    return size_t(v->words()) * sizeof(uint32_t);
}

static void bit_vector_print(Lisp_Object x, Lisp_Object target, bool)
{
    const lisp_bit_vector* v = as<lisp_bit_vector>(x);
    int shown =
        is_integer(print_length) ? std::clamp(unbox_int(print_length), 0, v->size) : v->size;
    std::string text = "#*";
    for (int i = 0; i < shown; ++i)
        text += v->get(i) ? '1' : '0';
    if (shown < v->size)
        text += "...";
    print_bytes(text.data(), int(text.size()), target);
}

// Compares whole words: the unused bits of the last word are always 0.
static bool bit_vector_equal(Lisp_Object a, Lisp_Object b, int)
{
    const lisp_bit_vector *x = as<lisp_bit_vector>(a), *y = as<lisp_bit_vector>(b);
    return x->size == y->size && std::memcmp(x->bits, y->bits, byte_count(x)) == 0;
}

static uint32_t bit_vector_hash(Lisp_Object x, int)
{
    const lisp_bit_vector* v = as<lisp_bit_vector>(x);
    return hash_bytes(v->bits, int(byte_count(v))) + uint32_t(v->size) * 65599;
}

static int bit_vector_size(const void* record)
{
    auto* v = static_cast<const lisp_bit_vector*>(record);
    return int(sizeof(lisp_bit_vector) + byte_count(v));
}

constinit record_type_pair lisp_bit_vector::type{{.type_name = "bit-vector",
                                                  .print_method = bit_vector_print,
                                                  .equal_method = bit_vector_equal,
                                                  .hash_method = bit_vector_hash,
                                                  .size_method = bit_vector_size,
                                                  .is_basic = true}};
