// Loading the files of the link into the library: opening them, recognising their formats, adding
// their symbols.
#pragma once

#include "statements.hpp"

extern const char* current_target; // of the inputs that follow

void tetherlang_open_output(statement* s);
void lang_place_undefineds();
void open_input_bfds(statement_list& list, bool force);
void lang_check();

// The input file of that name, loaded.
input_statement* lookup_name(const char* name);

// Makes an opened object one of the link, before its symbols are added.
void tetherlang_add_file(input_statement* entry);
