// Program headers for an output whose script has no PHDRS: the segments to load, and headers for
// the loader and the unwinder.
#pragma once

#include "tether.hpp"

// Returns false if a script or the library makes the headers.
bool plans_headers();

// The size of the file's headers, as planned so far.
addressT headers_size();
// Plans the headers for sections that have addresses. Returns true if this changes headers_size(),
// on which addresses may depend.
bool plan_segments();
// Passes the headers to the library, which then lays out the file.
void record_segments();
