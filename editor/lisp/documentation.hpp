// Documentation strings that stay in files until somebody asks for them.
#pragma once

#include "core/object.hpp"

extern Lisp_Object internal_doc_file_name; // nil while there is no documentation file

// REFERENCE: an offset in the documentation file, or (FILE . POSITION). Nil when it is neither.
Lisp_Object fetch_doc_string(Lisp_Object reference);
Lisp_Object read_object_from_doc_file(Lisp_Object reference);

// Lets references with the string FILE, which is being loaded, fail once the file is another one.
void note_file_of_references(Lisp_Object file, int descriptor);

// The text at POSITION of the open file DESCRIPTOR (below 0: open FILE); a list that tells the error
// when it cannot be had.
Lisp_Object read_doc_string_at(int descriptor, Lisp_Object file, int position);
