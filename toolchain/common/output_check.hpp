// Output files must not overwrite an input, nor look complete after a failure.
#pragma once

#include <string>
#include <vector>

// Returns the first of INPUTS that is the same regular file as OUTPUT, or "" if there is none. The
// inputs "" and "-" mean the standard input, which is returned as "{standard input}".
std::string overwritten_input(const char* output, const std::vector<std::string>& inputs);

// Whether the regular file NAME begins with text: no zero byte in the first 512 bytes.
bool holds_text(const char* name);

// Whether NAME is probably a source: it has text, and a suffix other than .o and .out.
bool holds_source(const char* name);

// Whether the file NAME is binary, such as an object or a program.
bool holds_object(const char* name);

// Removes the output after a failure, so that an older one is not mistaken for this run's. Keeps
// devices, links such as /dev/stdout, and files that cannot be written.
void remove_output(const char* name);

// Like open(). The file has a temporary name until name_output() renames it to NAME, so that an
// interrupted run leaves no partial output. Devices are written in place.
int create_output(const char* name, int access);
bool name_output(const char* name, bool executable);

// From now on, SIGINT, SIGTERM and similar signals also remove the file NAME. Call this before
// creating the file, so that no signal can arrive in between.
void remove_output_when_interrupted(const char* name);
