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

// nullptr for an unknown name.
const topology* find_topology(const std::string& name);

// 1 when an ISA file has a value free for each resource that it needs, 0 when not, -1 for failures.
int ISAsetavail(int index);

// The commands that offer topologies of a kind, and the boards of a topology.
int ShowAllTopologies(const std::string& kind);
int ShowTopo(const std::string& name);
