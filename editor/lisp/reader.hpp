// Converting text to Lisp objects.
#pragma once

#include "core/errors.hpp"

struct lstream;

// SOURCE is a buffer, marker or stream record, or a function that returns the characters.
Lisp_Object read_object(Lisp_Object source);
int reader_get_char(Lisp_Object source); // -1 at the end
void reader_unget_char(Lisp_Object source, int character);
// Returns (OBJECT . INDEX), where INDEX is the end of the text that was read.
Lisp_Object read_from_string(Lisp_Object string, Lisp_Object start, Lisp_Object end);

// ---- Shared with the loader

extern Lisp_Object current_load_file;           // the value of #$
extern Lisp_Object pending_doc_references;      // replaced by their texts when a form has been read
extern Lisp_Object pending_function_annotation; // the annotation for the next function that is read
extern Lisp_Object standard_input;
extern bool load_force_doc_strings;
void startup_reader();

// ---- #s(TYPE KEYWORD VALUE ...)

using structure_validator = bool (*)(Lisp_Object whole, errb_mode behaviour);
using structure_value_validator = bool (*)(Lisp_Object keyword, Lisp_Object value,
                                           errb_mode behaviour);

struct structure_type;
// INSTANTIATE is called with the list of keywords and values. A null VALIDATE accepts everything.
structure_type* register_structure_type(Lisp_Object type, structure_validator validate,
                                        Lisp_Object (*instantiate)(Lisp_Object data));
void register_structure_keyword(structure_type* type, Lisp_Object keyword,
                                structure_value_validator validate);
