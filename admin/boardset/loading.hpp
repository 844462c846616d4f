// Loads board-configuration files: a single one, or those of all drivers.

#pragma once

#include <string>

// Rejects a file with errors, and reports them.
void read1bcfg(const std::string& path);

// Loads every file root/DRIVER/NAME.bcfg.
void LoadDirHierarchy(const std::string& root);
