// The grammar of board-configuration files.

#pragma once

#include <string>

// Executes the statements of a file. Continues after errors, but the file is then rejected.
// A line that is too long ends the program.
void parse_bcfg(const std::string& file_text);
