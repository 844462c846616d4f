// Where specifiers store their specifications: one instantiator list for the global locale, and one
// for each device, frame, window and buffer that has any.
#pragma once

#include "core/weak_lists.hpp"
#include "display/specifier.hpp"

enum class locale_type { global, device, frame, window, buffer };
constexpr locale_type local_types[] = {locale_type::buffer, locale_type::window, locale_type::frame,
                                       locale_type::device}; // in the order that searches use

bool is_valid_locale(Lisp_Object x);
bool is_valid_domain(Lisp_Object x);
locale_type type_of_locale(Lisp_Object locale);             // LOCALE must be valid
bool is_locale_type(Lisp_Object symbol, locale_type* type); // TYPE may be null

inline Lisp_Object& locale_alist(specifier* s, locale_type type)
{
    switch (type) {
    case locale_type::device:
        return s->device_locale_alist;
    case locale_type::frame:
        return s->frame_locale_alist;
    case locale_type::buffer:
        return s->buffer_locale_alist;
    default:
        return as<weak_list>(s->window_locale_list)->list;
    }
}
// Return the instantiator list of a locale, or null when it has none.
Lisp_Object* locale_instantiators(specifier* s, Lisp_Object locale);

void remove_dead_locales(Lisp_Object* alist);
Lisp_Object specifier_specs(Lisp_Object x, Lisp_Object locale, Lisp_Object tag_set,
                            Lisp_Object exact_p);

// These signal an error when the argument is invalid.
const specifier_type_methods& specifier_type_argument(Lisp_Object symbol);
void check_instantiator(const specifier_type_methods& type, Lisp_Object instantiator);
void check_inst_list(const specifier_type_methods& type, Lisp_Object inst_list);
void check_spec_list(const specifier_type_methods& type, Lisp_Object spec_list);
void check_matchspec(const specifier_type_methods& type, Lisp_Object matchspec);

// Return a copy of INST_LIST, converted by specifier_type_going_to_add and with canonical tag sets.
Lisp_Object prepare_inst_list_for_add(Lisp_Object specifier, Lisp_Object locale,
                                      Lisp_Object inst_list);

void define_specification_primitives();
void define_instancing_primitives();
void define_specifier_cache_primitives();
void define_tag_primitives();
