// Property lists, and the properties of symbols, strings and records.
#pragma once

#include "core/errors.hpp"

// ---- Properties of symbols, strings and records

Lisp_Object get(Lisp_Object object, Lisp_Object property, Lisp_Object default_value);
Lisp_Object put(Lisp_Object object, Lisp_Object property, Lisp_Object value);
Lisp_Object remprop(Lisp_Object object, Lisp_Object property);
Lisp_Object object_plist(Lisp_Object object);
void put_with_purecopy(Lisp_Object object, Lisp_Object property, Lisp_Object value);

// ---- Property lists. If LAX is true, properties are compared with `equal'

Lisp_Object plist_lookup(Lisp_Object* list, Lisp_Object property, bool lax, errb_mode mode);
void plist_store(Lisp_Object* list, Lisp_Object property, Lisp_Object value, bool lax,
                 errb_mode mode);
bool plist_remove(Lisp_Object* list, Lisp_Object property, bool lax, errb_mode mode);
bool property_lists_differ(Lisp_Object a, Lisp_Object b, bool nil_means_not_present, bool lax,
                           int depth); // depth -1: values are compared with `eq'
Lisp_Object plist_lookup_unchecked(Lisp_Object* list, Lisp_Object property);
void plist_store_unchecked(Lisp_Object* list, Lisp_Object property, Lisp_Object value);
bool plist_remove_unchecked(Lisp_Object* list, Lisp_Object property);
Lisp_Object valid_plist_p(Lisp_Object plist);
Lisp_Object check_valid_plist(Lisp_Object plist);
Lisp_Object canonicalize_lax_plist(Lisp_Object plist, Lisp_Object nil_means_not_present);
Lisp_Object destructive_alist_to_plist(Lisp_Object alist);
