// Prints messages, which the caller has translated.
#pragma once

#include <libintl.h>

// The program's name as invoked.
extern const char* program_name;

// Writes "program: message" and, unless error_number is 0, the system's text for it. Exits with
// status, unless that is 0.
[[gnu::format(printf, 3, 4)]] void report_error(int status, int error_number, const char* format,
                                                ...);
