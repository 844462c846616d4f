// The command line: the option scanner, the options and their help texts.

#pragma once

#include <string>
#include <vector>

struct option {
    char letter;
    const char* argument;            // the value's name in the usage line; null: no value
    std::string help;                // shares a line with others, unless it ends with a newline
    int (*apply)(const char* value); // returns 1 on error; null: this row is only help
};

// In the order in which -h lists them. The help for some options depends on the settings.
std::vector<option> known_options();

// Stores the options in the settings, and returns the index of the first file argument. Ends the
// program after errors, help or version output.
int read_options(int argc, char** argv);

[[noreturn]] void usage(int exit_code, bool field_help, bool version);
