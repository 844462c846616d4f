// Commands with which a front end queries the loaded files and the resource manager.

#pragma once

#include <string>

// Returns the number in the argument if a loaded file has this index. Otherwise prints an error and
// returns -1.
int file_index(const std::string& argument);

int showrejects();
int cmdshowindex(const std::string& driver);
int showserialttys();
int showhelpfile(const std::string& index);
int bcfghasverify(const std::string& index);

// Lists the ISA resources that a new board described by a loaded file can use.
int getisaparams(const std::string& index);

// Lists the ISA resources that an installed board can use.
int getallisaparams(const std::string& element);

// Returns the index of the loaded file with this path, or -1.
int bcfgpathtoindex(const std::string& path);

// Returns the index of the loaded file for an installed board, or -1.
int elementtoindex(const std::string& element);
int show_path_index(const std::string& path);
int show_element_index(const std::string& element);
