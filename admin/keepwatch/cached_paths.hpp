// Builds paths inside a file system from the kernel's name cache.

#pragma once

#include <optional>
#include <string>

// Copies the kernel's name cache. Called before each listing.
void ncache_load();

// Returns the current file's path inside its file system: "" for the mount point, nullopt if
// unknown. Sets full if the path is complete, with no directory missing at its start.
std::optional<std::string> ncache_lookup(bool& full);
