// Puts driver packages into the link kit with the command idinstall. The packages of boards, and
// the dlpi and net modules, are copied to a temporary directory first.

#pragma once

#include "installation.hpp"

// A directory below /var/tmp that is removed with the object.
class staging_directory {
public:
    staging_directory();
    ~staging_directory();
    staging_directory(const staging_directory&) = delete;
    staging_directory& operator=(const staging_directory&) = delete;

    explicit operator bool() const { return !path.empty(); }

    std::string path;
};

// Copies a package's files, except empty ones. `file` is its board-configuration file, or its
// folder with a slash at the end if it has no such file.
bool copy_package(const std::string& file, const std::string& target);

// Reads the first entry of a System file. Returns 1 if it has none, -1 if there is no file.
int ReadSystemFile(system_entry& entry, const std::string& path);

// Enables the first entry of a directory's System file.
int TurnOnSdevs(const std::string& directory);

// Adds the module in a directory to the link kit, or updates it there. Returns 0 on success.
int idinstalldriver(const std::string& directory, const std::string& module);

// Installs the driver's package. This is needed only for the driver's first board.
bool DoDSPStuff(installation& install);

// Installs the modules that the driver needs.
bool DoExtraDSPStuff(installation& install);

// Whether the dlpi module is in the link kit.
bool RealDLPIexists();

// These add a module to the link kit, and its name to `modules`.
bool add_dlpi_module(word_list& modules);
bool add_net_instance(int number, word_list& modules);

// Runs a script named in a board-configuration file, if the script exists.
void run_script(const char* variable, const std::string& name);
