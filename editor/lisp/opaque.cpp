#include "lisp/opaque.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "lisp/printer.hpp"
#include "lisp/start_up_steps.hpp"

#include <cstdio>

static Lisp_Object opaque_mark(Lisp_Object x, mark_function mark)
{
    const opaque* record = as<opaque>(x);
    // In a free record, `size' is the next free record, which must be marked too.
    return is_integer(record->size) && record->mark ? record->mark(x, mark) : record->size;
}

static void opaque_print(Lisp_Object x, Lisp_Object target, bool)
{
    const opaque* record = as<opaque>(x);
    char text[100];
    int length =
        is_integer(record->size)
            ? std::snprintf(text, sizeof text, "#<INTERNAL QUILL BUG (opaque, size=%d) 0x%x>",
                            unbox_int(record->size), x.word & value_mask)
            : std::snprintf(text, sizeof text, "#<INTERNAL QUILL BUG (opaque, freed) 0x%x>",
                            x.word & value_mask);
    print_bytes(text, length, target);
}

static int opaque_size(const void* record)
{
    Lisp_Object size = static_cast<const opaque*>(record)->size;
    return int(sizeof(opaque)) + (is_integer(size) ? unbox_int(size) : 0);
}

constinit record_type_pair opaque::type{{.type_name = "opaque",
                                         .mark_method = opaque_mark,
                                         .print_method = opaque_print,
                                         .size_method = opaque_size}};

struct opaque_list {
    lcrecord_head header;
    Lisp_Object free;
    decltype(opaque::mark) mark;
    int size;
    static record_type_pair type;
};

constinit record_type_pair opaque_list::type{
    {.type_name = "opaque-list",
     .mark_method = [](Lisp_Object x, mark_function) { return as<opaque_list>(x)->free; },
     .print_method = print_internal_object,
     .fixed_size = sizeof(opaque_list)}};

static void fill(opaque* record, int size, const void* data)
{
    record->size = box_int(size);
    if (data)
        std::memcpy(record->data, data, size_t(size));
    else
        std::memset(record->data, 0, size_t(size));
}

Lisp_Object make_opaque_block(int size, const void* data)
{
    auto* record =
        reinterpret_cast<opaque*>(new_lcrecord(sizeof(opaque) + size_t(size), opaque::type));
    record->mark = nullptr;
    fill(record, size, data);
    return to_lisp(record);
}

Lisp_Object opaque_from_long(int32_t value)
{
    return make_opaque_block(sizeof value, &value);
}

Lisp_Object opaque_free_list_create(int size, decltype(opaque::mark) mark)
{
    opaque_list* list = new_lcrecord_of<opaque_list>();
    list->free = nil;
    list->mark = mark;
    list->size = size;
    return to_lisp(list);
}

Lisp_Object opaque_free_list_take(Lisp_Object x, const void* data)
{
    opaque_list* list = as<opaque_list>(x);
    Lisp_Object result = list->free;
    if (result == nil) {
        result = make_opaque_block(list->size, data);
    } else {
        list->free = as<opaque>(result)->size;
        fill(as<opaque>(result), list->size, data);
    }
    as<opaque>(result)->mark = list->mark;
    return result;
}

void opaque_free_list_give_back(Lisp_Object x, Lisp_Object taken)
{
    opaque_list* list = as<opaque_list>(x);
    as<opaque>(taken)->size = list->free;
    list->free = taken;
}

// ---- Pointers

static Lisp_Object pointer_list;

Lisp_Object opaque_from_pointer(const void* pointer)
{
    return opaque_free_list_take(pointer_list, &pointer);
}

void opaque_pointer_release(Lisp_Object taken)
{
    opaque_free_list_give_back(pointer_list, taken);
}

void opaque_pointer_list_create()
{
    pointer_list = opaque_free_list_create(sizeof(void*), nullptr);
    register_static_root(&pointer_list);
}
