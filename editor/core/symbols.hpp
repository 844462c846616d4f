// Symbols, and the obarray that maps names to them.
#pragma once

#include "core/object.hpp"

extern Lisp_Object standard_obarray;
extern Lisp_Object obarray; // the value of the Lisp variable `obarray'

uint32_t obarray_hash(const char* name, int length);
// Returns the symbol named NAME, or if there is none, the index of the name's bucket as an integer.
Lisp_Object obarray_lookup(Lisp_Object obarray, const char* name, int length);
Lisp_Object intern_zstring(const char* name);
void for_each_obarray_symbol(Lisp_Object obarray, void (*function)(Lisp_Object symbol, void* data),
                             void* data);
// Follows symbols through their function definitions. If one is void, signals an error or returns
// the unbound marker.
Lisp_Object follow_function_indirection(Lisp_Object object, bool error_if_void);

Lisp_Object intern(Lisp_Object string, Lisp_Object obarray);
Lisp_Object intern_soft(Lisp_Object string, Lisp_Object obarray);
Lisp_Object fset(Lisp_Object symbol, Lisp_Object definition);
Lisp_Object symbol_function(Lisp_Object symbol);
Lisp_Object fboundp(Lisp_Object symbol);
Lisp_Object symbol_plist(Lisp_Object symbol);
inline const lisp_string& symbol_name_of(Lisp_Object symbol)
{
    return *as_symbol(symbol).name;
}
