// The output files, which must not overwrite a source.
#pragma once

#include <string>
#include <vector>

// Ends the run if an output would overwrite one of SOURCES, the files on the command line.
void check_outputs(const std::vector<std::string>& sources);
// Does the same for included files. Call it before reading them.
void check_sources(const std::vector<std::string>& files);

void output_file_create(); // makes `stdoutput', in memory
void output_file_close();  // writes the object to `out_file_name`
