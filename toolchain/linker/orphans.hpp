// Input sections that match no pattern of the script.
#pragma once

#include "statements.hpp"

// Puts SECTION next to sections of the same kind. Returns false if the script has none.
bool place_orphan(input_statement* file, asection* section);
