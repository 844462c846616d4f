// The command that installs a board.

#pragma once

#include "values.hpp"

// The arguments are the index of the board's file, 0, 1 if the board replaces a failing one or else
// 0, 1 for LAN or 2 for WAN, and the board's settings as NAME=value.
int idinstall(const word_list& arguments);
