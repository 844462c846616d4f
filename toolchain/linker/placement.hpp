// Assigns input sections to output sections.
#pragma once

#include "statements.hpp"

void map_input_to_output_sections(statement_list& list, output_section_statement* os);
void lang_place_orphans();
void lang_common();

// Creates the output section that OS describes, unless it exists.
void init_os(output_section_statement* os);

// Assigns SECTION to OS by adding a statement to LIST.
void wild_doit(statement_list& list, asection* section, output_section_statement* os,
               input_statement* file);

// Functions that run at program start and end can have priorities. Compilers put these into section
// names, as in .init_array.00101. Functions without a priority come last.
bool is_function_table(std::string_view name);
void sort_by_priority(statement_list& inputs);

// Removes output sections that have only excluded inputs, unless the output is relocatable.
void strip_excluded_output_sections();

// Returns the name that scripts use for SECTION. It is the section's own name, except that an
// .igot.plt created by the linker counts as .got.plt.
const char* name_for_scripts(const asection* section);
