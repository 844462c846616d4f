// The kernel's own answers about sockets of the local domain.

#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

// The names by inode number of those in this process's network name space; false when the kernel does
// not tell. A name may have any characters; "@" stands for NUL, with which names without a file begin.
bool ask_for_local_sockets(std::unordered_map<std::uint64_t, std::string>& names);
