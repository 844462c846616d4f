// The commands that show the loaded files.

#pragma once

#include <string>

int show_count();
int show_versions();
int show_locations();
int show_drivers();

// Prints the value of a variable below the variable's name. WIDTH is the width of the column.
int show_variable(const std::string& index, const std::string& name, int width);

int showlines(const std::string& index, const std::string& name);
