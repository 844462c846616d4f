// Checks the relocations and symbols of an input, which the object-file library trusts.
#pragma once

#include "tether.hpp"

// Ends the link if relocations or symbols of FILE are invalid.
void check_object(bfd* file);
