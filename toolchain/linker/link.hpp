// The link: gives sections their addresses and symbols their values.
#pragma once

#include "statements.hpp"

void lang_process();

// Sections that are not in the output, or take no memory, do not move the location counter.
bool takes_memory(const output_section_statement* os);

// Gives every section in LIST its size and address, starting at DOT; returns the end address. With
// RELAX, lets the object-file library shrink input sections, and sets relax_again if the library
// asks for another pass.
addressT lang_size_sections(statement_list& list, output_section_statement* os, addressT fill,
                            addressT dot, bool relax);
extern bool relax_again;

// Evaluates the assignments and data in LIST with the addresses that lang_size_sections() has set.
// Starts at DOT; returns the end address.
addressT lang_do_assignments(statement_list& list, output_section_statement* os, addressT dot);
