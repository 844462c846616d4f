// Memory that holds kernel records one after another, at 32-bit addresses.

#pragma once

#include "kernel_records.hpp"

#include <cstring>
#include <new>
#include <string_view>
#include <type_traits>
#include <vector>

class kernel_memory {
public:
    static constexpr kernel::address base = 0xd0000000;

    explicit kernel_memory(std::vector<char>& storage) : bytes(storage) { bytes.clear(); }

    template <typename Record> kernel::address put(const Record& record, std::size_t count = 1)
    {
        static_assert(std::is_trivially_copyable_v<Record>);
        return put_bytes(&record, count * sizeof(Record));
    }

    kernel::address put_text(std::string_view text)
    {
        const kernel::address place = put_bytes(text.data(), text.size());
        bytes.push_back('\0');
        return place;
    }

    // The reference is valid until the next put().
    template <typename Record> Record& at(kernel::address place)
    {
        return *reinterpret_cast<Record*>(&bytes[place - base]);
    }

private:
    std::vector<char>& bytes;

    kernel::address put_bytes(const void* from, std::size_t length)
    {
        const std::size_t offset = (bytes.size() + 7) & ~std::size_t{7};
        if (offset + length >= 0x100000000 - base)
            throw std::bad_alloc();
        bytes.resize(offset + length);
        if (length > 0)
            std::memcpy(&bytes[offset], from, length);
        return base + offset;
    }
};
