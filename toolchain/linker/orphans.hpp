// Input sections that match no pattern of the script.
#pragma once

#include "statements.hpp"

bool place_orphan(input_statement* file, asection* section);
