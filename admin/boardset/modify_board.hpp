// The command that changes the settings of an installed board.

#pragma once

#include "values.hpp"

// The first argument is the board's element. The others are settings: NAME=value.
int idmodify(const word_list& arguments);
