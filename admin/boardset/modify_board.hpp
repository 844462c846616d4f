// The command that changes the settings of a board in service.

#pragma once

#include "values.hpp"

// The arguments are the board's element and the words NAME=value.
int idmodify(const word_list& arguments);
