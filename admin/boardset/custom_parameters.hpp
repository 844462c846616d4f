// The parameters that a driver's file asks the user for, CUSTOM[1] to CUSTOM[9].

#pragma once

#include "values.hpp"

#include <string>
#include <vector>

// How many a file has; -1 for a failure.
int showcustomnum(int index);

// The name of parameter X, the first word of its value; empty, with the fault told, without one.
std::string custom_name(const char* operation, int index, int x, int count);

// The names of a file's parameters; nothing, with the error, for a failure.
std::optional<word_list> custom_names(int index);

// Whether all SETTINGS, as IRQ=5, name a resource of ISA boards or a parameter of the file, with the
// error when not. A slip like irq=5 would change nothing, and be told as a success.
bool check_names(const char* command, const word_list& settings, int index);

// What a user has chosen for a parameter: its value and the text that was shown for it.
struct custom_choice {
    std::string name, value, choice;
    std::string scope; // BOARD, DRIVER, PATCH or GLOBAL
};

// The choices for all parameters of a file, from the arguments of idinstall; nothing, with the error,
// when one is missing.
std::optional<std::vector<custom_choice>> custom_choices(const word_list& arguments, int index);

int show_custom_count(const std::string& index);
int showcustom(const std::string& index, const std::string& x);
