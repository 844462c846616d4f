// The files of each board for linkset, the network configuration program: a description and four
// scripts below /usr/lib/linkset, all named after the board's element.

#pragma once

#include "installation.hpp"

#include <optional>

// Gives the board its element name, and writes its files and records.
bool DoRemainingStuff(installation& install);

// Whether an element has a file for linkset, or a line in the table of MDI boards.
bool is_in_linkset(const std::string& element);

void remove_linkset_files(const std::string& element);

// Returns the "net" number of an MDI board such as "e3B0", from the table of MDI boards.
std::optional<int> net_of_board(const std::string& board);

// Removes an interface's line from the table of MDI boards. For a failover board, only clears the
// fields that name the interface.
bool remove_dlpimdi_entry(const std::string& net, bool is_failover);

// Change the system's list of interfaces.
void add_interface(const std::string& interface);
void remove_interface(const std::string& interface);
