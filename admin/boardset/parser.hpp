// The grammar of board-configuration files.

#pragma once

#include <string>

// Executes the statements of a file. Continues after errors, but the file is then rejected.
void parse_bcfg(const std::string& file_text);
