// The resources of ISA boards. For each, a variable in the board's configuration file lists the
// possible values, and command arguments select one.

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

// Converts a number to the resource manager's form: 05 becomes 5. Interrupt 2 becomes 9, because
// number 2 is taken by the second interrupt controller.
std::string stored_number(int slot, const std::string& text);

// Whether a file offers a value (in lower case). 5 matches 05.
bool offers(int index, int slot, const std::string& value);

// Like offers(), but the value may have capitals, and if it is not offered, an error is reported.
bool is_offered(int index, int slot, const char* argument, const std::string& value);
