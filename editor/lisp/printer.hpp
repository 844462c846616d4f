// Printing Lisp objects and plain text to a target: a stream, buffer, marker, frame, or function that is
// called with each character; t and nil mean stdout.
#pragma once

#include "core/object.hpp"

#include <cstdio>
#include <string>

void print_object(Lisp_Object object, Lisp_Object target, bool escape);
void print_stream_emit(Lisp_Object target, const char* text, Lisp_Object string, int offset,
                       int length);
void print_c_text(const char* text, Lisp_Object target);
void print_bytes(const char* text, int length, Lisp_Object target);
void print_bytes_to_stdio(FILE* file, const char* text, int length);
void print_error_object(Lisp_Object error, Lisp_Object target);
// For records that Lisp code should never see: prints "#<INTERNAL OBJECT ...>".
void print_internal_object(Lisp_Object record, Lisp_Object target, bool escape);
// Signals an error if `print-readably' is non-nil. Call this before printing a RECORD that cannot be read back.
void refuse_to_print_readably(const std::string& kind, const lcrecord_head* record);
void print_end_with_id(const lcrecord_head* record, Lisp_Object target, const char* blank = " ");
void print_symbol(Lisp_Object symbol, Lisp_Object target, bool escape);
void print_float(Lisp_Object number, Lisp_Object target, bool escape);
void print_compiled_function(Lisp_Object function, Lisp_Object target, bool escape);
void float_to_text(char* buffer, double value); // BUFFER has at least 350 bytes

extern bool print_readably;
extern Lisp_Object standard_output;
extern Lisp_Object print_scratch_buffer; // " prin1", for composing text
extern int print_nesting;
extern int stdout_line_unfinished; // whether the last output on a standard stream lacks a newline

Lisp_Object prin1(Lisp_Object object, Lisp_Object stream);
Lisp_Object print(Lisp_Object object, Lisp_Object stream);
Lisp_Object princ(Lisp_Object object, Lisp_Object stream);
Lisp_Object prin1_to_string(Lisp_Object object, Lisp_Object no_escape);
Lisp_Object terpri(Lisp_Object stream);
Lisp_Object error_message_string(Lisp_Object error);

Lisp_Object call_with_output_to_temp_buffer(const char* buffer_name,
                                            Lisp_Object (*function)(Lisp_Object),
                                            Lisp_Object argument, Lisp_Object display_argument);

void prepare_temp_output_buffer(const char* name); // also binds `standard-output' to it

void debug_print_object(Lisp_Object object);
void debug_print_backtrace();
