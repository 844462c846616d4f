// The program headers of an output whose script says nothing about them: what is loaded where, and
// what the loader and the unwinder look for.
#pragma once

#include "tether.hpp"

// Whether they are made here, not by a script or by the library.
bool plans_headers();

// The size of the file's headers, as far as it is known by now.
addressT headers_size();
// Plans the headers for sections that have their addresses. Returns whether their number differs from
// what headers_size() has told so far.
bool plan_segments();
// Tells the library, which then lays out the file.
void record_segments();
