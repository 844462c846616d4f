// Finding and opening inputs and scripts.
#pragma once

#include "statements.hpp"

struct search_directory {
    const char* name;
    bool cmdline; // from the command line; not searched for libraries that shared objects need
};

extern std::vector<search_directory> search_directories;

extern bfd_architecture tetherfile_output_architecture;
extern unsigned long tetherfile_output_machine;

void tetherfile_add_library_path(const char* name, bool cmdline);
void tetherfile_add_arch(const char* name);
void tetherfile_set_output_arch(const char* name);
bool tetherfile_try_open_bfd(const char* path, input_statement* entry);
void tetherfile_open_file(input_statement* entry);
void tetherfile_open_command_file(const char* name);
