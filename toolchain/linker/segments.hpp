// Program headers for an output whose script has no PHDRS: the segments to load, and headers for
// the loader and the unwinder.
#pragma once

#include "tether.hpp"

// Returns false if the script has PHDRS, or if the output is relocatable or not in ELF format. Then
// the functions below plan no headers.
bool plans_headers();

// The size of the file's headers, as planned so far.
addressT headers_size();
// Plans the headers. Call this when the sections have addresses. Returns true if headers_size()
// changed: then addresses that depend on it are out of date.
bool plan_segments();
// Passes the headers to the library, which then lays out the file.
void record_segments();
