// The table of --cref, which shows the files that define and use each symbol, and the check for
// references that a script prohibits.
#pragma once

#include "tether.hpp"

void add_cref(const char* name, bfd* file, asection* section);
void forget_crefs(const bfd* file); // for a library that is not linked after all
void output_cref(FILE* stream);
void check_nocrossrefs();
