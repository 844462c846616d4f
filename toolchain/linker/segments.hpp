// The program headers of an output whose script says nothing about them: what is loaded where, and
// what the loader and the unwinder look for.
#pragma once

#include "tether.hpp"

// Gives the output the table by which today's unwinder finds how functions use the stack.
void add_exception_table();
// Fills it when the output is written.
void write_exception_table();

// The size of the file's headers, as far as it is known by now.
addressT headers_size();
// Plans the headers for sections that have their addresses. Returns whether their number differs from
// what headers_size() has told so far.
bool plan_segments();
// Tells the library, which then lays out the file.
void record_segments();
