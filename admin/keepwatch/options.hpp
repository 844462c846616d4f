// The command line: the option scanner, the options, and the texts that explain them.

#pragma once

// Takes all options into the settings and returns the index of the first name. Mistakes and
// questions about the program end it.
int read_options(int argc, char** argv);

[[noreturn]] void usage(int exit_code, bool field_help, bool version);
