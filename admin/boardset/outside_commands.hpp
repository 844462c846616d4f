// Runs the system's own configuration commands, and asks for the privileges that they need.

#pragma once

#include <initializer_list>
#include <string>

// The output of the latest command, errors included; at most 20480 characters of it.
inline std::string cmdoutput;

// The words as one command line that the shell takes apart into the same words.
std::string command_line(std::initializer_list<std::string> words);

// The exit status of a command line; -1 when it cannot be started or ends by a signal.
int runcommand(const std::string& command);

// The same, but a status other than 0 is an error.
int docmd(const std::string& command);

// "idinstall" and the others of the link kit.
std::string link_kit_command(const std::string& name);

// "/etc/conf/bin/idconfupdate -f"; false, with an error of the operation, when it fails.
bool update_configuration(const char* operation, const char* suffix = "");

// The words in the way of the shell, for a script.
std::string shell_quoted(const std::string& word);

// -1, with an error, unless all privileges are held that change the kernel configuration.
int ensureprivs();

// The auths command.
int printauths();
