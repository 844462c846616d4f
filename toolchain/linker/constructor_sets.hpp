// Constructor sets: for each set symbol, a table with a count, the addresses of all members, and a
// zero. The tables are placed where a script says CONSTRUCTORS.
#pragma once

#include "tether.hpp"

void tetherctor_add_set_entry(bfd_link_hash_entry* h, bfd_reloc_code_real_type reloc,
                              const char* name, asection* section, addressT value);
void tetherctor_build_sets();
