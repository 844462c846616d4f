// Boards that the firmware has found and no driver claims, and the files that describe them.

#pragma once

#include "next_boards.hpp"

#include <optional>
#include <string>

// Adds a row to the reply for each pair of an unclaimed board and a file that suits it, of one
// topology only when it is given. The result is their number, or -1.
int ResShowUnclaimed(const std::optional<std::string>& topology, element_names& names);

// The command, with its own list.
int resshowunclaimed();

// 1 when an unclaimed board suits the file and its driver takes another one, 0 when none does,
// -1 for a failure.
int ResBcfgUnclaimed(int index);

// Whether the key is that of an unclaimed board that the file describes.
bool suits_board(int index, int key);
