// Records a board in the resource manager, for idinstall.

#pragma once

#include "installation.hpp"

// Gathers the board's parameters in `install`. Also tunes the kernel as the user chose.
bool DoResmgrStuff(installation& install);

// Writes the gathered parameters at the board's key and at a new backup key. On failure, writes
// nothing.
bool record_board(installation& install);
