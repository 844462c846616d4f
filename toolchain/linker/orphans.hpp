// Sections of the inputs that no pattern of the script takes.
#pragma once

#include "statements.hpp"

// Puts SECTION where those of its kind are. Returns false if the script has no such place.
bool place_orphan(input_statement* file, asection* section);
