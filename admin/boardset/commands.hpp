// The command language: one table of commands, with their arguments, their work and their help.

#pragma once

#include "board_files.hpp"

enum class argument_style {
    words,
    numbers,
    decimal_numbers,
    symbol_and_numbers,
    word_and_rest, // the second argument is all that is left of the line
    rest           // as a single argument
};

struct command {
    const char* names; // the first is the command's own; capitals are accepted too
    int category;      // of its help
    argument_style style;
    int fewest, most;       // arguments
    int message;            // in the catalogue; the text that errors are appended to
    const char* start_text; // nullptr: "the ... command has failed"
    int (*work)(const word_list& arguments); // nullptr: ends the input. 0, or a failure
    const char* failure;                     // that is added to the errors of the work
    const char* usage;
    const char* help;
};

// nullptr for other words.
const command* find_command(const std::string& word);

// Does the work, unless the arguments are too few or too many, or there is a fault in them.
void run_command(const command& wanted, const word_list& arguments, const std::string& fault);

constexpr int any_number = 1000;
