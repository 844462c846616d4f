// Inserting at point, for other modules.
#pragma once

#include "core/object.hpp"

struct buffer;

// A string, or a character; anything else is an error.
void insert_char_or_string(buffer* b, Lisp_Object object);
void insert_chars(buffer* b, unsigned char character, int count);
