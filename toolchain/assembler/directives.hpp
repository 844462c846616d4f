// The standard directives. Each handler is passed the number in its table row.
#pragma once

#include "statements.hpp"

#include <span>

extern const std::span<const pseudo_typeS> standard_directives;

void s_data(int);
void s_globl(int);
void s_text(int);
void add_include_dir(const char* path);
void do_org(segT segment, const expressionS* target, int fill);

void cons(int size);
// Warns if NUMBER does not fit into SIZE bytes. One byte can hold numbers from -128 to 255.
void warn_if_truncated(offsetT number, int size);
void emit_expr(expressionS* value, int size);
void float_cons(int type);
void stringer(int zero);
void s_rva(int size);
void s_space(int size);
void s_float_space(int type);
void s_fill(int);
void s_align_bytes(int fill_width);
void s_align_ptwo(int fill_width);
void do_align(int power, const char* fill, int length, unsigned max);
int next_char_of_string(); // returns 256 at the end of the string
