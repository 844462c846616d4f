// The loaded board-configuration files. Commands refer to a file by its index here.

#pragma once

#include "vocabulary.hpp"

#include <array>
#include <string>
#include <vector>

// The words of a value; none if the variable is not assigned. A newline in quotes is the word "\n",
// which ends a line of the value.
using word_list = std::vector<std::string>;

struct bcfgfile {
    std::string path;
    std::string version_text; // from the driver object, such as " (TYPE - version 1.2)"
    int BCFGVERSION = -1;
    int FullDSP = -1; // 1 if a driver object is beside the file
    std::array<word_list, MAX_BCFG_VARIABLES> values;
};

constexpr int MAXDRIVERS = 500;

// Files below bcfgfileindex are accepted. The one at bcfgfileindex is being loaded.
inline std::array<bcfgfile, MAXDRIVERS> bcfgfiles;
inline int bcfgfileindex = 0;

struct rejected_file {
    std::string path;
    unsigned reasons;
};

inline std::vector<rejected_file> rejectlist; // newest last

// Returns 1 if a word of the value contains text, 0 if none does, -1 if there is no value. Without
// `substring`, the text must be between blanks.
int HasString(int index, int slot, const std::string& text, bool substring);
bool has_word(int index, int slot, const std::string& text);

// Appends a word to a value.
void DefineSymbol(int index, int slot, const std::string& text);

// Forgets all files but the rejected ones.
void unloadall(bool reply);

// Converts a bus name to upper case, and returns its bus_bit, or 0 for an unknown name.
int bcfgbustype(std::string& name);

// The bus_bits in the file's BUS.
int file_buses(int index);
