#pragma once

#include "patch_request.hpp"

// Finds the file offset for each request that names a symbol. For the running kernel, finds the
// address in memory instead. Throws symbol_error.
void resolve_symbols(int descriptor, std::vector<patch_request>& requests, bool kernel);
