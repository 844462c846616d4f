// Variables of the running kernel, by name, and its clock.

#pragma once

#include <optional>
#include <string>

// The commands nlist and sysdat.
int show_kernel_variable(const std::string& symbol);
int set_kernel_variable(const std::string& symbol, int value);
int sysdat();

// Writes without a reply; false, with an error, for a failure.
bool write_kernel_variable(const std::string& symbol, int value);

// The number for a variable that a custom parameter patches; other text is noticed.
std::optional<int> patch_number(const std::string& text);
