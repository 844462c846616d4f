// The command line: the option scanner, the options, and the texts that explain them.

#pragma once

#include <string>
#include <vector>

struct option {
    char letter;
    const char* argument; // what the usage line calls the value; null: there is none
    std::string help;     // as it is printed; with a newline if nothing may stand beside it
    int (*apply)(const char* value); // returns 1 for a mistake; null: this row is only help
};

// In the order of the help text, which tells the defaults and what this user may do.
std::vector<option> known_options();

// Takes all options into the settings and returns the index of the first name. Mistakes and
// questions about the program end it.
int read_options(int argc, char** argv);

[[noreturn]] void usage(int exit_code, bool field_help, bool version);
