// Native values in Lisp data: arguments of unwind handlers, tags of catches.
#pragma once

#include "core/object.hpp"

struct opaque {
    lcrecord_head header;
    Lisp_Object size; // an integer; in a free record, the next free record
    Lisp_Object (*mark)(Lisp_Object opaque, mark_function mark);
    alignas(8) char data[];
    static record_type_pair type;
};

Lisp_Object make_opaque_block(int size, const void* data); // zeroed if DATA is null
Lisp_Object opaque_from_long(int32_t value);               // a new object that contains VALUE

Lisp_Object opaque_free_list_create(int size, decltype(opaque::mark) mark);
Lisp_Object opaque_free_list_take(Lisp_Object list, const void* data);
void opaque_free_list_give_back(Lisp_Object list, Lisp_Object taken);

// Makes a Lisp object for POINTER. Release it exactly once, usually in the unwind handler that gets it.
Lisp_Object opaque_from_pointer(const void* pointer);
void opaque_pointer_release(Lisp_Object taken);
inline void* opaque_pointer(Lisp_Object x)
{
    return *reinterpret_cast<void**>(as<opaque>(x)->data);
}
