// The files that a run writes, and those that it must not.
#pragma once

#include <string>
#include <vector>

// End the run if it is about to write one of the files that it reads.
void check_outputs(const std::vector<std::string>& sources); // before the first one is read
void spare_sources(const std::vector<std::string>& files);   // before these are read, too

void output_file_create(); // makes `stdoutput', in memory
void output_file_close();  // writes it to the file of its name
