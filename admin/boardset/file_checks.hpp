// Checks the variables of a board-configuration file.

#pragma once

#include "board_files.hpp"

// Assigns a value to a variable of the file being loaded, unless that is an error.
void DoAssignment(const std::string& name, const word_list& value);

void check_version();
void check_whole_file();
