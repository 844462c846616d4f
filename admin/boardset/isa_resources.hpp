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

// A number as the resource manager keeps it, for which 05 is 5. Interrupt 2 of the first controller is
// the second one, whose own is 9.
std::string stored_number(int slot, const std::string& text);

// Whether a file offers a value, in lower case; it may write a 5 as 05.
bool offers(int index, int slot, const std::string& value);

// The same for what a user has typed, with an error when it does not.
bool is_offered(int index, int slot, const char* argument, const std::string& value);
