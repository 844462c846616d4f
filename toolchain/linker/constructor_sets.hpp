// Makes a table for each constructor set: the number of members, their addresses, and a zero. The
// symbol of the set is the address of the table. The tables are placed where a script says
// CONSTRUCTORS.
#pragma once

#include "tether.hpp"

void tetherctor_add_set_entry(bfd_link_hash_entry* h, bfd_reloc_code_real_type reloc,
                              const char* name, asection* section, addressT value);
void tetherctor_build_sets();
