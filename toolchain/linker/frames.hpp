// Descriptions of stack frames in .eh_frame, by which exceptions find their handlers.
#pragma once

#include "tether.hpp"

// Removes the frames of functions that were dropped as duplicates. The unwinder could find these
// frames instead of the one that was kept, and miss the function's handlers.
void drop_unused_frames();

// Adds .eh_frame_hdr, by which the unwinder finds .eh_frame. Its list of all functions, sorted by
// address, saves the unwinder a search through all frames.
void add_exception_table();
asection* exception_table();  // null if there is none
void write_exception_table(); // fills its list, after everything else is written
