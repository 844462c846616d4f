// Constructor sets: for each set symbol that inputs add members to, a table of their addresses with
// its count in front and a zero behind, placed where a script says CONSTRUCTORS.
#pragma once

#include "tether.hpp"

void tetherctor_add_set_entry(bfd_link_hash_entry* h, bfd_reloc_code_real_type reloc,
                              const char* name, asection* section, addressT value);
void tetherctor_build_sets();
