// The grammar of board-configuration files.

#pragma once

#include <string>

// Carries out all statements of a file. Every fault is reported as an error of the file, and
// reading goes on after it.
void parse_bcfg(const std::string& file_text);
