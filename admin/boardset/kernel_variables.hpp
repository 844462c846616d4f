// Variables of the running kernel, by name, and its clock.

#pragma once

#include <optional>
#include <string>

// The commands nlist and sysdat.
int show_kernel_variable(const std::string& symbol);
int set_kernel_variable(const std::string& symbol, int value);
int sysdat();

// For the custom parameters of a board, which works without them too: many kernels let no variable be
// written. A failure is noticed.
void patch_kernel_variable(const std::string& symbol, int value);

// The number for such a variable; text that is none is noticed.
std::optional<int> patch_number(const std::string& text);
