#pragma once

#include <string>

bool is_directory(const std::string& path);

// Removes trailing slashes from path, and returns its last component. Returns "." if path is
// empty, and "/" if it has only slashes.
std::string last_component(std::string& path);

// Returns the part before the last component: "." if there is no slash, "/" for "/x".
std::string directory_part(const std::string& path);
