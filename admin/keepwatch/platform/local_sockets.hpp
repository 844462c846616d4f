// Asks the kernel for the names of local-domain sockets.

#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

// Gets the names by inode number, for this process's network namespace. Returns false if the kernel
// does not answer. Names without a file begin with NUL, which becomes "@".
bool ask_for_local_sockets(std::unordered_map<std::uint64_t, std::string>& names);
