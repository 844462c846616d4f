#pragma once

#include <string>
#include <sys/types.h>

// Creates path and its missing parents with exactly this mode, owner and group. An existing
// directory at path gets them too. Reports errors; returns 0 or 1.
int create_directory_path(const std::string& path, mode_t mode, uid_t owner, gid_t group);
