// What a board-configuration file may say, and must have said at its end.

#pragma once

#include "board_files.hpp"

// Gives a variable of the file that is being loaded its value, unless that is an error.
void DoAssignment(const std::string& name, const word_list& value);

void check_version();

// Everything that can be told only when the whole file is read.
void check_whole_file();
