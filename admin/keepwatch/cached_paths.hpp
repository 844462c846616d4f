// Paths inside a file system, put together from the kernel's cache of names.

#pragma once

#include <optional>
#include <string>

// Copies the kernel's cache; at the start of every pass.
void ncache_load();

// The path of the current file inside its file system, empty for the mount point itself. full tells
// that it starts at the file system's root.
std::optional<std::string> ncache_lookup(bool& full);
