// The command that puts a board into service.

#pragma once

#include "values.hpp"

// The arguments are the index of the board's file, 0, whether it stands in for a failing board,
// 1 for a LAN or 2 for a WAN, and the words NAME=value for the board.
int idinstall(const word_list& arguments);
