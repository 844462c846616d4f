// The grammar of board-configuration files.

#pragma once

#include <string>

// Runs all statements of a file. Reports each error as one of the file, and continues.
void parse_bcfg(const std::string& file_text);
