// Taking path names apart.
#pragma once

#include <string>

bool is_directory(const std::string& path);

// Removes trailing slashes from PATH and returns what follows the last one left:
// "." for an empty path, "/" for one of slashes only.
std::string last_component(std::string& path);

// What stands before the last component: "." without a slash, "/" for "/x".
std::string directory_part(const std::string& path);
