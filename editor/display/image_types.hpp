// Declarations that the image and glyph files share.
#pragma once

#include "display/image.hpp"
#include "display/specifier.hpp"

Lisp_Object image_types_in_mask(int mask); // returns a new list of symbols

extern constinit specifier_type_methods image_specifier_type;

void define_image_primitives();
void define_image_format_primitives();
