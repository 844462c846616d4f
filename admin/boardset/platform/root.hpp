// All fixed places of the system lie below one directory: / unless __BOARDSET_ROOT names another.

#pragma once

#include <string>

std::string system_root();

// Where the file that is PATH on the running system lies.
std::string at(const std::string& path);
