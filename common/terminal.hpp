// Names of files and in objects may hold anything, also what a terminal takes for a command.
#pragma once

// From here on the standard streams show control characters as ^X where they lead to a terminal. Files
// and pipes get what is written.
void protect_terminal();
