// The output files, which must not overwrite a source.
#pragma once

#include <string>
#include <vector>

// These end the run if an output would overwrite a source.
void check_outputs(const std::vector<std::string>& sources); // for files on the command line
void check_sources(const std::vector<std::string>& files);   // before reading included files

void output_file_create(); // makes `stdoutput', in memory
void output_file_close();  // writes the object to `out_file_name`
