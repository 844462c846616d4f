#pragma once

#include <functional>
#include <string>
#include <vector>

// Runs a program without input until it ends, then passes on each line of its output. Returns the
// exit status, 127 if the program can't be executed, or -1 after a signal or another failure.
int run_program(std::vector<std::string> words, const std::function<void(const char*)>& take_line);
