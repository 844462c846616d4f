// Helpers for the class records of widgets.
#pragma once

#include "x11/x_headers.hpp"

// Most fields of a class record stay zero.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

// The toolkit's strings are not const, but it does not change them. This is a macro and not a function, so that the
// records need no dynamic initialisers.
#define RESOURCE_TEXT(TEXT) const_cast<char*>(TEXT)

// A row of a widget's resource table. FIELD is a field of the instance record.
#define WIDGET_RESOURCE(NAME, CLASS, TYPE, WIDGET, FIELD, DEFAULT_TYPE, DEFAULT)                   \
    {RESOURCE_TEXT(NAME),   RESOURCE_TEXT(CLASS),      RESOURCE_TEXT(TYPE),                        \
     sizeof(WIDGET::FIELD), XtOffsetOf(WIDGET, FIELD), RESOURCE_TEXT(DEFAULT_TYPE),                \
     (XtPointer)(DEFAULT)}
