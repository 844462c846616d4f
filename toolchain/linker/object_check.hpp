// Checks the relocations and symbols of input files, because the object-file library does not.
#pragma once

#include "tether.hpp"

// Ends the link if relocations or symbols of FILE are invalid.
void check_object(bfd* file);
