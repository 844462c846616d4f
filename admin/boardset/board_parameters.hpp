// What idinstall tells the resource manager of a board.

#pragma once

#include "installation.hpp"

// Gathers the board's resources, the values of its driver's System entry, the user's choices for custom
// parameters, and what later commands read back.
bool DoResmgrStuff(installation& install);

// Writes all that was gathered, at the board's key and at a new backup key, or nothing.
bool record_board(installation& install);
