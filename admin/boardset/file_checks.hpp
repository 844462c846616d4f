// Checks the variables of a board-configuration file.

#pragma once

#include "board_files.hpp"

// Sets a variable of the file being loaded, or reports an error.
void DoAssignment(const std::string& name, const word_list& value);

void check_version();
void check_whole_file();
