// The size of pure space. The build measures how much the library needs, writes the difference from the base
// size to puresize_adjust.h, and compiles this file again.

#include "core/pure_space.hpp"

#if __has_include("puresize_adjust.h")
#include "puresize_adjust.h"
#else
#define PURESIZE_ADJUSTMENT 66040
#endif
#ifndef PURE_SPACE_BASE_SIZE
#define PURE_SPACE_BASE_SIZE 625000
#endif

constexpr int base_size = PURE_SPACE_BASE_SIZE;
constexpr int size = base_size + PURESIZE_ADJUSTMENT;

const int pure_space_base_size = base_size;
const int pure_space_size = size;

// Pure space is in .data, which a dump copies to the same address.
alignas(4096) __attribute__((section(".data"))) char pure_space[size];
