// Runs the system's configuration commands, and checks the privileges that they need.

#pragma once

#include <string>
#include <vector>

// The output of the last command, including errors, up to 20480 characters.
inline std::string cmdoutput;

// Joins words into a command line that the shell splits into the same words.
std::string command_line(const std::vector<std::string>& words);

// Runs a command line, which must begin with an absolute path, in a shell. Returns the shell's exit
// status, or -1 if there is none.
int runcommand(const std::string& command);

// Runs a command line, and gives an error if its exit status is not 0.
int docmd(const std::string& command);

// The command line for a kernel configuration command, such as "idinstall". On a system without it,
// the script installed beside this program runs instead.
std::string kernel_command(const std::string& name, std::vector<std::string> words);

// Runs idcheck to see whether a module is in the link kit. With "-y", the result 1 means yes. With
// "-p", a result with any of the bits 0x7 means yes. Returns -1 if the command can't run.
int idcheck(const char* option, const std::string& module);

// Runs "idconfupdate -f". Returns false, with an error, if it fails.
bool update_configuration(const char* operation, const char* suffix = "");

std::string shell_quoted(const std::string& word);

// Returns 0 if this process may change the kernel configuration, or -1 with an error.
int ensureprivs();

// Prints which of the needed privileges this process has: boardset's "auths" command.
int printauths();
