// Allocating and releasing Lisp objects, and checked native allocation.
// Nothing here starts a garbage collection.
#pragma once

#include "core/object.hpp"

#include <cstddef>

// ---- Native memory. When it runs out, these signal the error "Memory exhausted"

void* checked_malloc(size_t size);
void* checked_malloc_zeroed(size_t size);
void* checked_realloc(void* block, size_t size);
void checked_free(void* block);
char* checked_strdup(const char* text);
void* alloc_lisp_memory(size_t size); // at an address below 2^28
[[noreturn]] void signal_memory_exhausted();

// ---- Objects

Lisp_Object cons(Lisp_Object car, Lisp_Object cdr);
Lisp_Object transient_cons(Lisp_Object car, Lisp_Object cdr); // to be released with release_cons
Lisp_Object list_of_one(Lisp_Object a);
Lisp_Object list_of_two(Lisp_Object a, Lisp_Object b);
Lisp_Object list_of_three(Lisp_Object a, Lisp_Object b, Lisp_Object c);
Lisp_Object list_of_four(Lisp_Object a, Lisp_Object b, Lisp_Object c, Lisp_Object d);
Lisp_Object list_of_six(Lisp_Object a, Lisp_Object b, Lisp_Object c, Lisp_Object d, Lisp_Object e,
                        Lisp_Object f);
Lisp_Object prepend_two(Lisp_Object a, Lisp_Object b, Lisp_Object tail);
Lisp_Object box_float(double value);
Lisp_Object new_vector_filled(int count, Lisp_Object init);
Lisp_Object vector_of_one(Lisp_Object a);
Lisp_Object vector_of_three(Lisp_Object a, Lisp_Object b, Lisp_Object c);
Lisp_Object new_bit_vector_filled(int length, int bit);
Lisp_Object bit_vector_from_bytes(const unsigned char* bytes, int length);
Lisp_Object alloc_compiled_function(bool in_pure);
Lisp_Object make_symbol(Lisp_Object name);
Lisp_Object make_marker();
Lisp_Object transient_marker(); // to be released with release_marker
void note_marker_released();    // subtracts what make_marker added to bytes_consed_since_gc
Lisp_Object new_extent_record();

Lisp_Object list(int count, Lisp_Object* arguments);
Lisp_Object vector(int count, Lisp_Object* arguments);
Lisp_Object make_byte_code(int count, Lisp_Object* arguments);

void release_cons(Lisp_Object cell);
Lisp_Object release_list(Lisp_Object list); // returns nil
void release_alist(Lisp_Object alist);
void release_marker(marker* m);

// ---- Strings (string_storage.cpp)

Lisp_Object new_string_uninitialized(int length);
Lisp_Object string_from_bytes(const char* bytes, int length);
Lisp_Object string_from_zstring(const char* text);
// Like the two functions above. The names tell where the text comes from.
inline Lisp_Object string_from_external_bytes(const char* bytes, int length)
{
    return string_from_bytes(bytes, length);
}
inline Lisp_Object string_from_external_text(const char* text)
{
    return string_from_zstring(text);
}
inline Lisp_Object string_from_message_text(const char* text)
{
    return string_from_zstring(text);
}
void resize_string_data(lisp_string& string, int position, int delta);

// ---- Records with an lcrecord_head

lcrecord_head* new_lcrecord(size_t size, const record_type_pair& type);
template <class T> T* new_lcrecord_of()
{
    T* record = reinterpret_cast<T*>(new_lcrecord(sizeof(T), T::type));
    std::memset(reinterpret_cast<char*>(record) + sizeof(lcrecord_head), 0,
                sizeof(T) - sizeof(lcrecord_head));
    return record;
}

Lisp_Object new_lcrecord_list(size_t size, const record_type_pair& type);
Lisp_Object alloc_from_lcrecord_list(Lisp_Object list);
void free_to_lcrecord_list(Lisp_Object list, Lisp_Object record);

// Part of the memory is reserved, so that an error about exhausted memory can still be handled.
bool memory_reserve_is_whole();
void give_out_memory_reserve(); // for saving the user's text
void restore_memory_reserve();  // after a collection, if there is room
size_t arena_room_before_reserve();
