// Checks at system start whether all configured network boards are still there.

#pragma once

#include <string>

// Returns the program's exit status: 1 keeps the network daemon from starting.
int CheckResmgrAndDevs(const std::string& argument);
