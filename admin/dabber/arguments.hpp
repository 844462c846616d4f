// The groups of the command line.
#pragma once

#include "patch_request.hpp"

// Reads the arguments behind the file's name. An error ends the program.
std::vector<patch_request> parse_patch_requests(const char* const* arguments);

[[noreturn]] void usage();
