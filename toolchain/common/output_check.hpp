// What a program writes neither destroys what it was asked to read nor looks whole when it is not.
#pragma once

#include <string>
#include <vector>

// The first of INPUTS that is the same ordinary file as OUTPUT, by whatever name; empty when there is
// none. "" and "-" are the standard input.
std::string overwritten_input(const char* output, const std::vector<std::string>& inputs);

// Whether the file NAME holds a text.
bool holds_text(const char* name);

// The same for one that is not called like an object or a program: a source, whose name was given for theirs.
bool holds_source(const char* name);

// Whether it holds an object or a program: a name that was given for that of a listing.
bool holds_object(const char* name);

// After a failure, so that nothing takes an older output for that of this run. Only an ordinary file
// goes, or a link to one that is not /dev/stdout, which root could lose otherwise.
void remove_output(const char* name);

// Opens a file for what becomes NAME by name_output(), with the ACCESS of open(); -1 when it can't, and errno
// tells why. Until then it stands beside: whatever ends the program, no part of the output looks whole, and two
// runs with the same output don't mix theirs. Devices, and old files that can't be removed, are written
// in place.
int create_output(const char* name, int access);
bool name_output(const char* name, bool executable);

// From here on, an interrupt leaves nothing of the output, which may not be there yet: one that comes while
// it is made would leave it empty.
void remove_output_when_interrupted(const char* name);
