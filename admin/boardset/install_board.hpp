// The command that installs a board.

#pragma once

#include "values.hpp"

// The command's help explains the arguments.
int idinstall(const word_list& arguments);
