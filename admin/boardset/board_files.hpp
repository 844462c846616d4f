// The loaded board-configuration files. Commands refer to a file by its index here.

#pragma once

#include "vocabulary.hpp"

#include <array>
#include <string>
#include <vector>

// A variable's value as words; empty if the file does not set it. The word "\n" ends a line of the
// value.
using word_list = std::vector<std::string>;

struct bcfgfile {
    std::string path;
    std::string version_text; // the driver's type and version, such as " (TYPE - version 1.2)"
    int BCFGVERSION = -1;
    int FullDSP = -1; // 1 if a driver object is beside the file
    std::array<word_list, MAX_BCFG_VARIABLES> values;
};

constexpr int MAXDRIVERS = 500;

// The entry at bcfgfileindex is for the file that is being loaded. The loaded files are before it.
inline std::array<bcfgfile, MAXDRIVERS> bcfgfiles;
inline int bcfgfileindex = 0;

struct rejected_file {
    std::string path;
    unsigned reasons;
};

inline std::vector<rejected_file> rejectlist; // newest last

// Returns 1 if the value contains the text, 0 if not, -1 if either is empty. Unless `substring` is
// set, only whole words count.
int HasString(int index, int slot, const std::string& text, bool substring);
bool has_word(int index, int slot, const std::string& text);

// Appends a word to a value.
void DefineSymbol(int index, int slot, const std::string& text);

// Empties `bcfgfiles`, but not `rejectlist`.
void unloadall(bool reply);

// Converts a bus name to upper case, and returns its bus_bit, or 0 for an unknown name.
int bcfgbustype(std::string& name);

// Returns the buses in a file's variable BUS, as bus_bits.
int file_buses(int index);
