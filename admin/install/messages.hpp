// Messages of the program: translated by the caller, prefixed and written here.
#pragma once

#include <libintl.h>

// Program name as invoked; set once at the start.
extern const char* program_name;

// Writes "program: message" and, unless ERROR_NUMBER is 0, the system's text for it.
// Exits with STATUS when that is not 0.
[[gnu::format(printf, 3, 4)]] void report_error(int status, int error_number, const char* format,
                                                ...);
