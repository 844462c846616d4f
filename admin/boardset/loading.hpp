// Loads board-configuration files: one, or all of the drivers' directories below another.

#pragma once

#include <string>

// A file with faults is rejected, and what is wrong with it told.
void read1bcfg(const std::string& path);

// Every file ROOT/DRIVER/NAME.bcfg.
void LoadDirHierarchy(const std::string& root);
