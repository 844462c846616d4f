// Documentation strings that stay in files until somebody asks for them.
#pragma once

#include "core/object.hpp"

extern Lisp_Object internal_doc_file_name; // nil while there is no documentation file

// The text at POSITION of the open file DESCRIPTOR (below 0: open FILE); a list that tells the error
// when it cannot be had.
Lisp_Object read_doc_string_at(int descriptor, Lisp_Object file, int position);
