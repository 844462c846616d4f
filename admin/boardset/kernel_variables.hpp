// Variables of the running kernel, by name, and its clock.

#pragma once

#include <optional>
#include <string>

// The command nlist: shows a kernel variable, or sets it if a value is given.
int show_kernel_variable(const std::string& symbol);
int set_kernel_variable(const std::string& symbol, int value);
int sysdat(); // the command sysdat: shows the time

// Sets a kernel variable for a custom parameter. If this fails, only gives a notice: many kernels
// do not allow it, and the board works anyway.
void patch_kernel_variable(const std::string& symbol, int value);

// Parses the value of a custom parameter that sets a variable. Gives a notice if it is no number.
std::optional<int> patch_number(const std::string& text);
