// Runs other programs.

#pragma once

#include <functional>
#include <string>
#include <vector>

// Runs a program without input until it ends, then passes on each line of its output. Returns the
// exit status, or -1 if it can't start or a signal ends it.
int run_program(std::vector<std::string> words, const std::function<void(const char*)>& take_line);
