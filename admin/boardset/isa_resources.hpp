// What ISA boards occupy: the variable of a file that offers the values, and the arguments of commands
// that choose one.

#pragma once

#include "board_files.hpp"

struct isa_resource {
    int slot;
    const char *variable, *argument, *old_argument;
    bool is_range;
};

constexpr isa_resource isa_resources[] = {{slot::INT, "INT", "IRQ", "OLDIRQ", false},
                                          {slot::DMA, "DMA", "DMAC", "OLDDMAC", false},
                                          {slot::PORT, "PORT", "IOADDR", "OLDIOADDR", true},
                                          {slot::MEM, "MEM", "MEMADDR", "OLDMEMADDR", true}};

// Whether a file offers a value; an error when it does not.
bool is_offered(int index, int slot, const char* argument, const std::string& value);
