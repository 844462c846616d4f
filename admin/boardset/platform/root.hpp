// All system paths are below this directory: / unless __BOARDSET_ROOT names another.

#pragma once

#include <string>

std::string system_root();

// Converts a path of the running system to one below system_root().
std::string at(const std::string& path);
