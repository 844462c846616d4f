// What a program writes neither destroys what it was asked to read nor looks whole when it is not.
#pragma once

#include <string>
#include <vector>

// The first of INPUTS that is the same ordinary file as OUTPUT, by whatever name; empty when there is
// none. "" and "-" are the standard input.
std::string overwritten_input(const char* output, const std::vector<std::string>& inputs);

// Whether the file NAME holds a text: the name of a source, given for that of the object.
bool holds_text(const char* name);

// Whether it holds an object or a program: a name that was given for that of a listing.
bool holds_object(const char* name);

// After a failure, so that nothing takes an older output for that of this run. Only an ordinary file
// goes, or a link to one that is not /dev/stdout, which root could lose otherwise.
void remove_output(const char* name);

// Opens NAME for what a program writes, with the ACCESS of open(); -1 when it can't, and errno tells why.
// An ordinary file is a new one, so that two runs with the same output don't mix theirs.
int create_output(const char* name, int access);

// From here on, an interrupt leaves nothing of the output, which may not be there yet: one that comes while
// it is made would leave it empty.
void remove_output_when_interrupted(const char* name);
