// Custom parameters: those that a driver's file asks the user for, as CUSTOM[1] to CUSTOM[9].

#pragma once

#include "values.hpp"

#include <string>
#include <vector>

// Returns how many custom parameters a file has, or -1 on failure.
int showcustomnum(int index);

// Returns the name of CUSTOM[x]: its value up to the first space. If there is no space, reports an
// error and returns an empty text.
std::string custom_name(const char* operation, int index, int x, int count);

// Returns the names of a file's custom parameters. If that fails, reports an error and returns
// nothing.
std::optional<word_list> custom_names(int index);

// Checks that each setting, such as IRQ=5, names an ISA resource or a custom parameter of the file.
// Without this check, a typing error like irq=5 would change nothing and report success.
bool check_names(const char* command, const word_list& settings, int index);

// A user's choice for a custom parameter: its value and the text shown for it.
struct custom_choice {
    std::string name, value, choice;
    std::string scope; // BOARD, DRIVER, PATCH or GLOBAL
};

// Returns the choices that idinstall's arguments make for the custom parameters of a file. If one
// is missing, reports an error and returns nothing.
std::optional<std::vector<custom_choice>> custom_choices(const word_list& arguments, int index);

int show_custom_count(const std::string& index);
int showcustom(const std::string& index, const std::string& x);
