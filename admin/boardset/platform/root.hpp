#pragma once

#include <string>

// Returns the directory that all system paths are below: / unless __BOARDSET_ROOT names another.
std::string system_root();

// Converts a path of the running system to one below system_root().
std::string at(const std::string& path);
