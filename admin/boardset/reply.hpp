// A command's reply: rows of named columns, padded for users, or one Tcl list.

#pragma once

#include <string>
#include <vector>

struct column {
    std::string name;
    int width;
};

void StartList(std::vector<column> columns);
void AddToList(std::vector<std::string> values);

// For front ends, prints the pending errors or, if there are none, the collected list. Always
// clears both. The command loop calls it after every command.
void EndList();

// Front ends wait for a list: for them, adds the empty list { } and returns true. For users,
// returns false: the caller can print a message.
bool add_empty_list();
