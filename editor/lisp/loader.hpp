// Loading Lisp files, and finding files along a list of directories.
#pragma once

#include "core/object.hpp"

// SUFFIXES: colon-separated, each tried in turn. With MODE below 0 the first match is opened for
// reading and its descriptor returned, else access of that mode is tested and 0 returned; -1 when
// nothing matches. FOUND (may be null) receives the name.
int search_path_for_file(Lisp_Object directories, Lisp_Object name, const char* suffixes,
                         Lisp_Object* found, int mode);
Lisp_Object load_internal(Lisp_Object file, Lisp_Object noerror, Lisp_Object nomessage,
                          Lisp_Object nosuffix);
void load_forms_loop(Lisp_Object source, Lisp_Object source_name,
                     Lisp_Object (*evaluate)(Lisp_Object), bool print);

extern int load_in_progress; // how many loads are
extern Lisp_Object load_path;
extern Lisp_Object load_file_name;
extern Lisp_Object current_load_list;
void close_files_being_loaded();      // in a child process; system/child.cpp closes everything
Lisp_Object loaded_file_annotation(); // for the functions that the file being loaded defines
