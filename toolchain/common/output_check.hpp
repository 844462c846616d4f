// Whether a program is about to destroy what it was asked to read.
#pragma once

#include <string>
#include <vector>

// The first of INPUTS that is the same ordinary file as OUTPUT, by whatever name; empty when there is
// none. "" and "-" are the standard input.
std::string overwritten_input(const char* output, const std::vector<std::string>& inputs);
