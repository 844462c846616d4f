// Storage that lives until the program ends.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <libiberty/libiberty.h>
#include <string_view>
#include <type_traits>

class arena {
public:
    // Returns SIZE zeroed bytes.
    void* allocate(size_t size)
    {
        size = (size + alignof(std::max_align_t) - 1) & ~(alignof(std::max_align_t) - 1);
        if (size > room) {
            room = std::max(size, chunk);
            next = static_cast<char*>(xcalloc(1, room));
        }
        void* result = next;
        next += size;
        room -= size;
        return result;
    }

    template <class T> T* make()
    {
        static_assert(std::is_trivially_destructible_v<T>);
        return new (allocate(sizeof(T))) T();
    }

    char* copy(std::string_view text)
    {
        auto result = static_cast<char*>(allocate(text.size() + 1));
        memcpy(result, text.data(), text.size());
        return result;
    }

private:
    static constexpr size_t chunk = 1 << 16;
    char* next = nullptr;
    size_t room = 0;
};

extern arena notes; // symbols, fixups, strings and other records
