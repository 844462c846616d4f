// Runs the system's own configuration commands, and asks for the privileges that they need.

#pragma once

#include <string>
#include <vector>

// The output of the latest command, errors included; at most 20480 characters of it.
inline std::string cmdoutput;

// The words as one command line that the shell takes apart into the same words.
std::string command_line(const std::vector<std::string>& words);

// The exit status of a command line; -1 when it cannot be started or ends by a signal.
int runcommand(const std::string& command);

// The same, but a status other than 0 is an error.
int docmd(const std::string& command);

// The command line of one of the commands that configure the kernel, "idinstall" and its siblings. On
// a system without it, the script that is installed beside this program stands in for it.
std::string kernel_command(const std::string& name, std::vector<std::string> words);

// What idcheck tells of a module: with "-p" bits of 0x7, with "-y" 1 when it is in the link kit, else
// 0. -1 when the command cannot be run.
int idcheck(const char* option, const std::string& module);

// "/etc/conf/bin/idconfupdate -f"; false, with an error of the operation, when it fails.
bool update_configuration(const char* operation, const char* suffix = "");

// The words in the way of the shell, for a script.
std::string shell_quoted(const std::string& word);

// -1, with an error, unless all privileges are held that change the kernel configuration.
int ensureprivs();

// The auths command.
int printauths();
