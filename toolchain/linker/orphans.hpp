// Input sections that match no pattern of the script.
#pragma once

#include "statements.hpp"

// Where to add an orphan in OS: after the inputs of the last pattern, so that symbols which the
// script defines at the end of OS stay there.
statement_list& inputs_of(output_section_statement* os);

bool place_orphan(input_statement* file, asection* section);
