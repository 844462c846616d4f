// Two containers that can be part of a dumped program's data: plain structs without constructors and
// destructors. The collector does not scan them, so their users must mark Lisp objects in them.
#pragma once

#include "core/allocate.hpp"

#include <algorithm>
#include <cstring>
#include <type_traits>

struct dynarr_counts {
    int cur = 0;        // elements in use
    int high_water = 0; // the largest `cur' so far; elements up to it remain readable
    int capacity = 0;
};

void* dynarr_larger_storage(dynarr_counts* dy, void* data, size_t element_size, int minimum);
void dynarr_check_range(const dynarr_counts* dy, int start, int len);

// A growable array. It needs no dynarr_create if it is static or a member of another struct.
template <class T> struct Dynarr : dynarr_counts {
    static_assert(std::is_trivially_copyable_v<T>);
    T* data = nullptr;

    T& operator[](int i) { return data[i]; }
    const T& operator[](int i) const { return data[i]; }
    T* begin() { return data; }
    T* end() { return data + cur; }
    const T* begin() const { return data; }
    const T* end() const { return data + cur; }

    void clear() { cur = 0; }
    void append(T element)
    {
        if (cur == capacity)
            dynarr_grow_to(this, cur + 1);
        data[cur++] = element;
        high_water = std::max(high_water, cur);
    }
    void append(const T* elements, int count) { dynarr_insert_range(this, elements, count, cur); }
};

template <class T> void dynarr_grow_to(Dynarr<T>* array, int minimum)
{
    if (minimum > array->capacity)
        array->data =
            static_cast<T*>(dynarr_larger_storage(array, array->data, sizeof(T), minimum));
}

// Inserts COUNT elements at POSITION. SOURCE must not point into the array.
template <class T>
int dynarr_insert_range(Dynarr<T>* array, const T* source, int count, int position)
{
    if (count > 0) {
        dynarr_grow_to(array, array->cur + count);
        position = std::clamp(position, 0, array->cur);
        T* place = array->data + position;
        std::memmove(place + count, place, size_t(array->cur - position) * sizeof(T));
        std::memcpy(place, source, size_t(count) * sizeof(T));
        array->cur += count;
        array->high_water = std::max(array->high_water, array->cur);
    }
    return array->cur;
}

template <class T> void dynarr_delete_range(Dynarr<T>* array, int start, int count)
{
    dynarr_check_range(array, start, count);
    if (count > 0) {
        T* place = array->data + start;
        std::memmove(place, place + count, size_t(array->cur - start - count) * sizeof(T));
        array->cur -= count;
    }
}

template <class T> Dynarr<T>* dynarr_create()
{
    return static_cast<Dynarr<T>*>(checked_malloc_zeroed(sizeof(Dynarr<T>)));
}

template <class T> void dynarr_destroy(Dynarr<T>* array)
{
    checked_free(array->data);
    checked_free(array);
}

// A pool of native blocks of equal size. Released blocks are reused, never returned to the heap. Example:
//     static constinit block_pool timers = block_pool_new(sizeof(timer));
struct block_pool {
    void* free_list; // each free block begins with the address of the next one
    size_t element_size;
};

constexpr block_pool block_pool_new(size_t element_size)
{
    return {nullptr, std::max(element_size, sizeof(void*))};
}
void* block_pool_alloc(block_pool* pool);
void block_pool_free(block_pool* pool, void* element);
