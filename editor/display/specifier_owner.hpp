// Specifiers that are properties of faces and glyphs. The first values in their type_data are the
// owner and the name of the property, or nil if the specifier has no owner.
#pragma once

#include "core/object.hpp"

enum { owner_of_specifier, property_of_owner, owner_data_size };

void set_specifier_owner(Lisp_Object specifier, Lisp_Object owner, Lisp_Object property);
void notify_specifier_owner(Lisp_Object specifier, Lisp_Object locale); // call after a change
