// Boards that the firmware found and no driver uses, and the files that match them.

#pragma once

#include "next_boards.hpp"

#include <optional>
#include <string>

// Adds a row to the reply for each unclaimed board and each file that matches it. Leaves out files
// whose driver supports no more boards and, if a topology is given, files for other topologies.
// Returns the number of rows, or -1 on failure.
int ResShowUnclaimed(const std::optional<std::string>& topology, element_names& names);

// Prints these rows for all topologies.
int resshowunclaimed();

// Returns 1 if an unclaimed board matches the file, and its driver supports one more board. Returns
// 0 if not, -1 on failure.
int ResBcfgUnclaimed(int index);

// Whether the key belongs to an unclaimed board that matches the file.
bool suits_board(int index, int key);
