// The reply of a command: rows of named columns, padded for people, or one TCL list.

#pragma once

#include <string>
#include <vector>

struct column {
    std::string name;
    int width;
};

void StartList(std::vector<column> columns);
void AddToList(std::vector<std::string> values);

// Ends the reply: the list, or the errors that are pending, which are forgotten then. The command
// loop does it after every command.
void EndList();

// The list { }, for front ends that wait for one, when there is nothing to tell. False for
// people, who are told why in words of the caller.
bool add_empty_list();
