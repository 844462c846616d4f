// Debugging entries in the stabs format.
#pragma once

#include "object_library.hpp"

void s_stab(int kind); // 's', 'n' or 'd'
void s_xstab(int kind);

// Enters a string into a string section. Returns its offset there.
unsigned get_stab_string_offset(const char* text, const char* string_section);
