// What compilers tell in .eh_frame about the frames of functions. Exceptions find their handlers by it.
#pragma once

#include "tether.hpp"

// Where one copy of a function was kept of several, the frames of the others go, too: they would tell
// the unwinder that it has no handlers.
void drop_unused_frames();

// Gives the output the table by which today's unwinder finds the frames: it leads there, and lists all
// functions in the order of their addresses. Without a list the unwinder goes through all frames.
void add_exception_table();
asection* exception_table();  // null if there is none
void write_exception_table(); // its list, when everything else is written
