// The built-in scripts of the emulation elf_i386.
#pragma once

#include <string>

enum script_kind {
    executable_script,
    unpaged_script, // the data follow the code directly
    shared_script,
    relocatable_script,
    relocatable_constructors_script,
};

std::string elf_i386_script(script_kind kind);
