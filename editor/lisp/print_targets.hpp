// Output targets for the printer.
#pragma once

#include "core/object.hpp"

// The target for a Lisp STREAM argument. nil means `standard-output'. If that is t, the target is the
// selected frame; in batch mode or without a frame, standard output (nil).
Lisp_Object resolve_print_target(Lisp_Object stream);
// A stream that collects text and writes it to TARGET in blocks.
Lisp_Object print_stream_open(Lisp_Object target);

void copy_to_termscript(const char* text, int length); // if there is one

extern Lisp_Object print_length, print_level;

void define_print_target_primitives();
void define_print_target_variables();
