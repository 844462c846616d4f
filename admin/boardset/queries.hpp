// Commands with which a front end queries the loaded files and the resource manager.

#pragma once

#include <string>

// Returns the index in an argument, or -1, with an error, if no loaded file has it.
int file_index(const std::string& argument);

int showrejects();
int cmdshowindex(const std::string& driver);
int showserialttys();
int showhelpfile(const std::string& index);
int bcfghasverify(const std::string& index);

// List the ISA resources available to a new board of a file, or to an installed board.
int getisaparams(const std::string& index);
int getallisaparams(const std::string& element);

// Return the index of the loaded file with a path, or of an element's file, or -1.
int bcfgpathtoindex(const std::string& path);
int elementtoindex(const std::string& element);
int show_path_index(const std::string& path);
int show_element_index(const std::string& element);
