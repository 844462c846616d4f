// Directories with their missing parents.
#pragma once

#include <string>
#include <sys/types.h>

// Makes PATH, and the parents that are missing, with exactly MODE, OWNER and GROUP; a directory
// that is there already gets them too. Problems are reported; returns 0 or 1.
int create_directory_path(const std::string& path, mode_t mode, uid_t owner, gid_t group);
