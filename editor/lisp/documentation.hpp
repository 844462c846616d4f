// Documentation strings that stay in files until they are requested.
#pragma once

#include "core/object.hpp"

extern Lisp_Object internal_doc_file_name; // nil if there is no documentation file

// REFERENCE is an offset in the documentation file, or (FILE . POSITION).
Lisp_Object fetch_doc_string(Lisp_Object reference);
Lisp_Object read_object_from_doc_file(Lisp_Object reference);

// Call this when loading FILE. If the file changes later, fetch_doc_string() signals an error instead of returning a
// wrong text.
void note_file_of_references(Lisp_Object file, int descriptor);

// Returns the text at POSITION of the open file DESCRIPTOR, or error data if it cannot be read. FILE is used
// only in the error data.
Lisp_Object read_doc_string_at(int descriptor, Lisp_Object file, int position);
