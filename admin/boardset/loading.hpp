// Loads board-configuration files: a single one, or those of all drivers.

#pragma once

#include <string>

// Loads one file. If it has errors, reports them and rejects the file.
void read1bcfg(const std::string& path);

// Loads every file root/DRIVER/NAME.bcfg.
void LoadDirHierarchy(const std::string& root);
