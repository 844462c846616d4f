// The board-configuration files in memory. A file's index is its place here, and its name in the
// command language.

#pragma once

#include "vocabulary.hpp"

#include <array>
#include <string>
#include <vector>

// A value is a list of words; one that is not assigned has none. A newline inside quotes is the
// word "\n", and ends a line of the value.
using word_list = std::vector<std::string>;

struct bcfgfile {
    std::string path;
    std::string version_text; // " (TYPE - version 1.2)", as the driver object tells it
    int BCFGVERSION = -1;
    int FullDSP = -1; // 1 when a driver object lies beside the file
    std::array<word_list, MAX_BCFG_VARIABLES> values;
};

constexpr int MAXDRIVERS = 500;

// Those below bcfgfileindex are accepted; the one there is the one that is being loaded.
inline std::array<bcfgfile, MAXDRIVERS> bcfgfiles;
inline int bcfgfileindex = 0;

struct rejected_file {
    std::string path;
    unsigned reasons;
};

inline std::vector<rejected_file> rejectlist; // the newest last

// 1 when a word of the value holds the text (with SUBSTRING), or has it between blanks; 0 when
// none does, -1 when there is no value.
int HasString(int index, int slot, const std::string& text, bool substring);
bool has_word(int index, int slot, const std::string& text);

// Appends a word to a value.
void DefineSymbol(int index, int slot, const std::string& text);

// Forgets all files but the rejected ones.
void unloadall(bool reply);

// The bus_bit of a bus name, which becomes upper-case; 0 with a notice for others.
int bcfgbustype(std::string& name);

// The buses of all words of BUS.
int file_buses(int index);
