// What compilers tell in .eh_frame about the frames of functions. Exceptions find their handlers by it.
#pragma once

#include "statements.hpp"

// Where one copy of a function was kept of several, the frames of the others go, too: they would tell
// the unwinder that it has no handlers. Call it before sizes are computed.
void drop_unused_frames();

// How many functions the inputs of OS tell about, at most.
size_t count_frames(output_section_statement* os);

// Fills the list of HEADER, the section .eh_frame_hdr of a written output, which has room for all.
void list_frames(asection* header);
