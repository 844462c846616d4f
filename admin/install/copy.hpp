#pragma once

#include "backups.hpp"

#include <string>
#include <sys/types.h>

struct copy_settings {
    backup_kind backups = backup_kind::none;
    std::string suffix;
    bool strip = false;
    mode_t mode = 0755;
    uid_t owner;
    gid_t group;
    bool owner_given = false; // the user gave an owner or group
};

// Copies source to destination. An existing file is replaced only when the copy is complete.
// Reports errors; returns 0 or 1. Ends the program if strip can't be started.
int copy_to_destination(const std::string& source, const std::string& destination,
                        const copy_settings& settings);

// Like copy_to_destination(), but copies into the directory, and keeps the source's name.
int copy_into_directory(std::string source, const std::string& directory,
                        const copy_settings& settings);
