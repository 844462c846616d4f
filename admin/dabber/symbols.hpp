// Converts symbols to file offsets.
#pragma once

#include "patch_request.hpp"

// Finds the file offset for each request that names a symbol, or the address in memory for the
// running kernel. Throws symbol_error.
void resolve_symbols(int descriptor, std::vector<patch_request>& requests, bool kernel);
