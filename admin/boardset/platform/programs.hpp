// Running other programs.

#pragma once

#include <functional>
#include <string>
#include <vector>

// Runs a program to its end, without input, and then hands over the lines of its output. The exit
// status; -1 when it cannot be started or ends by a signal.
int run_program(std::vector<std::string> words, const std::function<void(const char*)>& take_line);
