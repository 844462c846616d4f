// The map file: what was linked, why, and where it went.
#pragma once

#include "statements.hpp"

// These are called during the link. Each prints a heading at its first call.
void map_archive_member(bfd* member, const char* symbol);
void map_common_symbol(const char* name, addressT size, bfd* file);
void map_set_element(const char* set, const char* name, asection* section, addressT value);

// Called after the link.
void lang_map();

// Writes blanks up to COLUMN, after USED characters on the line.
void pad_to_column(FILE* stream, size_t used, size_t column);
