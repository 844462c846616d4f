// Variables of the running kernel, by name, and its clock.

#pragma once

#include <optional>
#include <string>

// The commands nlist and sysdat.
int show_kernel_variable(const std::string& symbol);
int set_kernel_variable(const std::string& symbol, int value);
int sysdat();

// Sets a variable for a custom parameter. A failure only gives a notice: many kernels allow no
// writing, and the board works without it.
void patch_kernel_variable(const std::string& symbol, int value);

// Parses the value of a custom parameter that sets a variable. Gives a notice if it is no number.
std::optional<int> patch_number(const std::string& text);
