// What the network configuration program linkset knows of each board: a description and four
// scripts below /usr/lib/linkset, all named after the board's element.

#pragma once

#include "installation.hpp"

#include <optional>

// Gives the board its element name and makes it known.
bool DoRemainingStuff(installation& install);

// Whether any file or line of these is named after an element.
bool is_in_linkset(const std::string& element);

void remove_linkset_files(const std::string& element);

// The number of the "net" interface that the table of MDI boards has for one, "e3B0" or the like.
std::optional<int> net_of_board(const std::string& board);

// Takes an interface out of the table of MDI boards. A failover board's line stays without it.
bool remove_dlpimdi_entry(const std::string& net, bool is_failover);

// The list of the system's interfaces.
void add_interface(const std::string& interface);
void remove_interface(const std::string& interface);
