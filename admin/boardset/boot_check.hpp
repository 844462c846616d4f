// The check at system start: is every network board that was configured still there?

#pragma once

#include <string>

// The status that the program ends with: 1 keeps the network daemon from starting.
int CheckResmgrAndDevs(const std::string& argument);
