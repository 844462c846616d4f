// The parameters that a driver's file asks the user for, CUSTOM[1] to CUSTOM[9].

#pragma once

#include <string>

// How many a file has; -1 for a failure.
int showcustomnum(int index);

// The scope of parameter X of a file: BOARD, DRIVER, PATCH or GLOBAL.
std::string custom_scope(int index, int x);

// The name of parameter X, the first word of its value; empty, with the fault told, without one.
std::string custom_name(const char* operation, int index, int x, int count);

int show_custom_count(const std::string& index);
int showcustom(const std::string& index, const std::string& x);
