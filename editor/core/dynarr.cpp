// The type-independent parts of the containers.

#include "core/dynarr.hpp"

#include "core/errors.hpp"

#include <climits>

void* dynarr_larger_storage(dynarr_counts* dy, void* data, size_t element_size, int minimum)
{
    double factor = dy->capacity > 8 ? 1.5 : 2;
    int64_t capacity = dy->capacity;
    while (capacity < minimum)
        capacity = std::max(int64_t(double(capacity) * factor), int64_t(1));
    capacity = std::min(capacity, int64_t(INT_MAX));
    data = checked_realloc(data, size_t(capacity) * element_size);
    dy->capacity = int(capacity);
    return data;
}

void dynarr_check_range(const dynarr_counts* dy, int start, int len)
{
    lisp_assert(start >= 0 && len >= 0 && start + len <= dy->cur);
}

void* block_pool_alloc(block_pool* pool)
{
    void* element = pool->free_list;
    if (!element)
        return checked_malloc(pool->element_size);
    std::memcpy(&pool->free_list, element, sizeof(void*));
    return element;
}

void block_pool_free(block_pool* pool, void* element)
{
    std::memcpy(element, &pool->free_list, sizeof(void*));
    pool->free_list = element;
}
