// Whether the relocations of an input lie where they can be applied.
#pragma once

#include "tether.hpp"

// Ends the link if not: the object-file library trusts them.
void check_relocation_places(bfd* file);
