// Where Lisp functions such as `print' write their output.
#pragma once

#include "core/object.hpp"

// Returns the target that STREAM, the argument of a Lisp function, stands for: nil stands for the value of
// `standard-output', and t for the selected frame. In batch mode or without a frame, t stands for the program's
// standard output.
Lisp_Object resolve_print_target(Lisp_Object stream);
// A stream that collects text and writes it to TARGET in blocks.
Lisp_Object print_stream_open(Lisp_Object target);

void copy_to_termscript(const char* text, int length); // if `open-termscript' has opened a file

extern Lisp_Object print_length, print_level;

void define_print_target_primitives();
void define_print_target_variables();
