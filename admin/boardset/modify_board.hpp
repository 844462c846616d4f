// The command that changes the settings of an installed board.

#pragma once

#include "values.hpp"

// The arguments are the board's element and settings as NAME=value.
int idmodify(const word_list& arguments);
