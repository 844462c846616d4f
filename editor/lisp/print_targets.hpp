// Where printed text goes, for the printer.
#pragma once

#include "core/object.hpp"

// What a Lisp STREAM argument stands for: nil is `standard-output', and t there the selected frame, or
// standard output (nil) while there is none and in batch mode.
Lisp_Object resolve_print_target(Lisp_Object stream);
// A stream that collects text for TARGET in blocks.
Lisp_Object print_stream_open(Lisp_Object target);

void copy_to_termscript(const char* text, int length); // if there is one

extern Lisp_Object print_length, print_level;

void define_print_target_primitives();
void define_print_target_variables();
