// Asks the kernel for the names of local-domain sockets.

#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

// Gets the names by inode number. NUL characters in them become "@". Returns false if the kernel
// does not answer.
bool ask_for_local_sockets(std::unordered_map<std::uint64_t, std::string>& names);
