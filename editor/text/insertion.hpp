// Insertion at point, for other modules.
#pragma once

#include "core/object.hpp"

struct buffer;

// OBJECT is a string or a character; anything else signals an error.
void insert_char_or_string(buffer* b, Lisp_Object object);
void insert_chars(buffer* b, unsigned char character, int count);
