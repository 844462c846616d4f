// The kinds of network that boards are for.

#pragma once

#include <string>

enum network_kind { LAN = 1, WAN = 2 };

struct topology {
    int kinds;
    const char* name;
    const char* full_name;
};

extern const topology topologies[9];

// Returns nullptr for an unknown name.
const topology* find_topology(const std::string& name);

// Returns 1 if an ISA board could get the INT, PORT, MEM and DMA that it needs, 0 if not, -1 on
// failure. INDEX is the index of the board's configuration file.
int ISAsetavail(int index);

int ShowAllTopologies(const std::string& kind);

// Lists the boards for a topology.
int ShowTopo(const std::string& name);
