#include "display/specifier_owner.hpp"

#include "display/face.hpp"
#include "display/glyph.hpp"
#include "display/specifier.hpp"

void set_specifier_owner(Lisp_Object x, Lisp_Object owner, Lisp_Object property)
{
    as<specifier>(x)->type_data[owner_of_specifier] = owner;
    as<specifier>(x)->type_data[property_of_owner] = property;
}

void notify_specifier_owner(Lisp_Object x, Lisp_Object locale)
{
    const Lisp_Object* data = as<specifier>(x)->type_data;
    Lisp_Object owner = data[owner_of_specifier], property = data[property_of_owner];
    if (is<face>(owner))
        note_face_property_changed(owner, property, locale);
    else if (is<glyph>(owner))
        note_glyph_property_changed(owner, property, locale);
}
