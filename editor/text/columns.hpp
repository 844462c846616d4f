// Columns of positions. Every character takes one column, but for tabs and letters of several bytes.
#pragma once

#include "core/object.hpp"

struct buffer;

int buffer_current_column(buffer* b); // of point
// CACHE remembers the result as the column of point.
int column_at_position(buffer* b, int position, bool cache);
int indentation_width_at(const buffer* b, int position);
void invalidate_column_cache();
// Characters from here on are shown as they are, those between ASCII and it in octal (`ctl-arrow').
int first_printable_code(const buffer* b);
Lisp_Object indent_to(Lisp_Object column, Lisp_Object minimum, Lisp_Object buffer);
