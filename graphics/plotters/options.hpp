// The command line as a table of options.
#pragma once

#include <functional>
#include <vector>

struct program_option {
    char letter;
    bool has_value;
    std::function<void(const char* value)> apply;
};

// A word like "delay", which -d with the value "elay" would be as well.
struct option_word {
    const char* word;
    void (*apply)();
};

// Applies the options in their order. USAGE is for all that is none, and ends the program.
void parse_options(int argc, char** argv, const std::vector<program_option>& options,
                   const std::vector<option_word>& words, void (*usage)());

// For options with more than one value: the next one, and one that may follow a lone comma, or null.
const char* next_argument();
const char* value_after_comma();

// The number that TEXT is. One like "2,5", of which only the beginning would count, ends the program.
double real_number(const char* text);
int whole_number(const char* text);
