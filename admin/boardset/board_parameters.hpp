// What idinstall records of a board in the resource manager.

#pragma once

#include "installation.hpp"

// Writes the board's resources, the values of its driver's System entry, the user's choices for
// custom parameters, and what later commands read back.
bool DoResmgrStuff(installation& install);
