// Input sections that match no pattern of the script.
#pragma once

#include "statements.hpp"

// Returns false if SECTION was not placed.
bool place_orphan(input_statement* file, asection* section);
