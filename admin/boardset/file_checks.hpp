// Checks the variables of a board-configuration file, each one and all together.

#pragma once

#include "board_files.hpp"

// Assigns a value to a variable of the file being loaded, unless that is an error.
void DoAssignment(const std::string& name, const word_list& value);

void check_version();

// Makes the checks that need the whole file.
void check_whole_file();
