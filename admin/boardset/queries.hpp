// The commands that answer a front end's questions from the loaded files and the resource manager.

#pragma once

#include <string>

// The index that an argument names; -1, with an error, when no loaded file has it.
int file_index(const std::string& argument);

int showrejects();
int cmdshowindex(const std::string& driver);
int showserialttys();
int showhelpfile(const std::string& index);
int bcfghasverify(const std::string& index);

// The values of ISA resources that a new board of a file, or an installed board, can have.
int getisaparams(const std::string& index);
int getallisaparams(const std::string& element);

// The index of the loaded file with a path, or of an element's file; -1 when there is none.
int bcfgpathtoindex(const std::string& path);
int elementtoindex(const std::string& element);
int show_path_index(const std::string& path);
int show_element_index(const std::string& element);
