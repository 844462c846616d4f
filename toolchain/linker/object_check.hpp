// Whether the relocations and symbols of an input are where they belong.
#pragma once

#include "tether.hpp"

// Ends the link if not: the object-file library trusts them.
void check_object(bfd* file);
