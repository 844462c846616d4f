// Brings driver packages into the link kit: a package's files are gathered in a directory of their
// own, where the system's idinstall command takes them.

#pragma once

#include "installation.hpp"

// A directory below /var/tmp that is gone at the end of a block.
class staging_directory {
public:
    staging_directory();
    ~staging_directory();
    staging_directory(const staging_directory&) = delete;
    staging_directory& operator=(const staging_directory&) = delete;

    explicit operator bool() const { return !path.empty(); }

    std::string path;
};

// Copies a board-configuration file and those files of the package around it that are there; empty files
// are left out. A package without such a file is named by its folder, with a slash at the end.
bool copy_package(const std::string& file, const std::string& target);

// The first entry of a System file: 0, 1 when there is none, -1 when the file cannot be opened.
int ReadSystemFile(system_entry& entry, const std::string& path);

// Switches the first entry of DIRECTORY/System on.
int TurnOnSdevs(const std::string& directory);

// Adds or updates the module in a directory; 0 or the status of the command.
int idinstalldriver(const std::string& directory, const std::string& module);

// The package of a driver's first board.
bool DoDSPStuff(installation& install);

// The modules that the driver needs.
bool DoExtraDSPStuff(installation& install);

// The dlpi module, or an instance of the "net" module with a number.
bool RealDLPIexists();
bool add_dlpi_module(word_list& modules);
bool add_net_instance(int number, word_list& modules);

// Runs a script that a file names, unless it is missing.
void run_script(const char* variable, const std::string& name);
