#pragma once

#include "patch_request.hpp"

// Parses the arguments after the file's name. Ends the program on errors.
std::vector<patch_request> parse_patch_requests(const char* const* arguments);

[[noreturn]] void usage();
