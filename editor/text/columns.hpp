// Columns of positions. A tab reaches to the next tab stop. A letter of several bytes takes as many columns as on the
// screen. Every other character takes one column, even if it is shown as several, like ^A.
#pragma once

#include "core/object.hpp"

struct buffer;

int buffer_current_column(buffer* b); // the column of point
// With CACHE, the result is stored as the column of point.
int column_at_position(buffer* b, int position, bool cache);
int indentation_width_at(const buffer* b, int position);
void invalidate_column_cache();
// Bytes outside ASCII are shown in octal if they are below this code (`ctl-arrow').
int first_printable_code(const buffer* b);
Lisp_Object indent_to(Lisp_Object column, Lisp_Object minimum, Lisp_Object buffer);
