// Giving every input section its output section.
#pragma once

#include "statements.hpp"

void map_input_to_output_sections(statement_list& list, output_section_statement* os);
void lang_place_orphans();
void lang_common();

// Makes the output have the section.
void init_os(output_section_statement* os);

// Attaches SECTION to OS, by a statement in LIST.
void wild_doit(statement_list& list, asection* section, output_section_statement* os,
               input_statement* file);

// Takes output sections that turned out to hold nothing out of the output.
void strip_excluded_output_sections();

// The name by which scripts place SECTION. The library keeps the addresses of functions that are chosen at
// start in a section of its own, but code finds them in the global offset table.
const char* name_for_scripts(const asection* section);
