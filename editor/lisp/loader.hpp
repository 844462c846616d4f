// Loading Lisp files, and finding files in a list of directories.
#pragma once

#include "core/object.hpp"

// Searches DIRECTORIES for a file called NAME plus one of SUFFIXES, which are separated by colons.
// If MODE is negative, opens the file for reading and returns its descriptor. Otherwise returns 0
// if the file allows MODE, an access mode such as R_OK. Returns -1 if there is no such file.
// FOUND (may be null) receives the file's full name.
int search_path_for_file(Lisp_Object directories, Lisp_Object name, const char* suffixes,
                         Lisp_Object* found, int mode);
Lisp_Object load_internal(Lisp_Object file, Lisp_Object noerror, Lisp_Object nomessage,
                          Lisp_Object nosuffix);
void load_forms_loop(Lisp_Object source, Lisp_Object source_name,
                     Lisp_Object (*evaluate)(Lisp_Object), bool print);

extern bool load_in_progress;
extern Lisp_Object load_path;
extern Lisp_Object load_file_name;
extern Lisp_Object current_load_list;
void close_files_being_loaded();      // not called: system/child.cpp uses closefrom instead
Lisp_Object loaded_file_annotation(); // for functions defined by the file being loaded
