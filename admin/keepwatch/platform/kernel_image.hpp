// Kernel memory for the scan, made from /proc: one image a pass, whose records are those of
// kernel_records.hpp. Nothing here waits for a file system that does not answer.

#pragma once

#include "kernel_records.hpp"

#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

class kernel_image {
public:
    kernel_image();

    // Takes a new picture of the given processes; of all of them when the list is empty.
    void refresh(std::span<const int> process_ids);

    // Copies length bytes out; 0 when all were there, 1 when not, -1 for no address at all.
    int read(kernel::address from, void* to, std::size_t length) const;

    // The address behind a kernel symbol, 0 when there is none.
    static kernel::address symbol(std::string_view name);

private:
    std::vector<char> memory;
};

// The system call that tells the file system types: their number, or the name of one (from 1).
constexpr int GETNFSTYP = 3;
constexpr int GETFSTYP = 2;
int kernel_sysfs(int request, int index = 0, char* name = nullptr);
