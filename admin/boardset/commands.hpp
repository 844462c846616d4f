// The command language: a table of commands with their arguments, functions and help.

#pragma once

#include "board_files.hpp"

enum class argument_style {
    words,
    numbers,
    decimal_numbers,
    symbol_and_numbers,
    word_and_rest, // the second argument ends only at a tab or the end of the line
    rest           // all text after the command is one argument
};

struct command {
    const char* names; // the first is the command's own; upper case is accepted too
    int category;      // index of its heading in the help
    argument_style style;
    int fewest, most;       // number of arguments
    int message;            // catalogue number of the text that starts each error
    const char* start_text; // used without a catalogue; nullptr: "the ... command has failed"
    // Returns 0 on success. Commands that end the program, such as "quit", have nullptr here.
    int (*work)(const word_list& arguments);
    const char* failure; // appended to the errors of work()
    const char* usage;
    const char* help;
};

// Returns nullptr if the word is not a command.
const command* find_command(const std::string& word);

// Runs a command if the number of arguments is right and `fault`, an error found in them, is empty.
// Otherwise only reports the error.
void run_command(const command& wanted, const word_list& arguments, const std::string& fault);

constexpr int any_number = 1000;
