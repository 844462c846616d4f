// Builds an image of kernel memory from /proc for each listing, with the records of
// kernel_records.hpp. This never waits for a file system that does not answer.

#pragma once

#include "kernel_records.hpp"

#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

class kernel_image {
public:
    kernel_image();

    // Replaces the content with the given processes, or with all processes if the list is empty.
    void refresh(std::span<const int> process_ids);

    // Copies length bytes and returns 0. Returns 1 if some are missing, -1 if FROM is invalid.
    int read(kernel::address from, void* to, std::size_t length) const;

    // Returns the address of a kernel symbol, or 0.
    static kernel::address symbol(std::string_view name);

private:
    std::vector<char> memory;
};

// Replaces the system call sysfs(). GETNFSTYP returns the number of file system types. GETFSTYP
// copies the name of one of them, by its index from 1.
constexpr int GETNFSTYP = 3;
constexpr int GETFSTYP = 2;
int kernel_sysfs(int request, int index = 0, char* name = nullptr);
