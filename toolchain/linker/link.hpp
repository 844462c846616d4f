// The link: from the finished plan to sections with addresses and symbols with values.
#pragma once

#include "statements.hpp"

void lang_process();

// Gives every section in LIST its size and address, from DOT on; returns where they end. With RELAX
// the library may shrink input sections; relax_again tells that it did.
addressT lang_size_sections(statement_list& list, output_section_statement* os, addressT fill,
                            addressT dot, bool relax);
extern bool relax_again;

// Assigns the symbols of scripts, now that all has its place.
addressT lang_do_assignments(statement_list& list, output_section_statement* os, addressT dot);
