// The command line as a table of options.
#pragma once

#include <functional>
#include <vector>

struct program_option {
    char letter;
    bool has_value;
    std::function<void(const char* value)> apply;
};

// An option with a long name, such as -delay. getopt reads this as -d with the value "elay", so
// there must also be an option -d that takes a value.
struct option_word {
    const char* word;
    void (*apply)();
};

// Applies the options in their order. Calls usage, which ends the program, for all other arguments.
void parse_options(int argc, char** argv, const std::vector<program_option>& options,
                   const std::vector<option_word>& words, void (*usage)());

// Takes the next argument as a further value of the current option.
const char* next_argument();

// Like next_argument(), but only if a separate argument "," comes first. Otherwise returns null.
const char* value_after_comma();

// Parse a number. Other text after the number, as in "2,5", ends the program.
double real_number(const char* text);
int whole_number(const char* text);
