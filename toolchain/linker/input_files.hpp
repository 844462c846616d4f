// Opens the input files, recognizes their formats, and adds their symbols to the link.
#pragma once

#include "statements.hpp"

extern const char* current_target; // the format of the next input files

void tetherlang_open_output(statement* s);
void lang_place_undefineds();
void open_input_bfds(statement_list& list, bool force);
void lang_check();

// Finds or adds the input file NAME, and loads it.
input_statement* lookup_name(const char* name);

// Adds an opened object to the link. Its symbols are added later.
void tetherlang_add_file(input_statement* entry);
