// From symbols to places in the file.
#pragma once

#include "patch_request.hpp"

// Gives each request that names a symbol its offset in the open file NAME, or with KERNEL the
// address of the symbol in memory. Throws a symbol_error.
void resolve_symbols(int descriptor, std::vector<patch_request>& requests, bool kernel);
