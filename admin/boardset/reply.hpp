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

// For front ends, prints the collected list or the pending errors. Then clears both. The command loop
// calls it after every command.
void EndList();

// Adds the empty list { } for front ends, which wait for one. Returns false in other modes, where
// the caller can print a message instead.
bool add_empty_list();
