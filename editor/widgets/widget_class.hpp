// For the class records of widgets.
#pragma once

#include "x11/x_headers.hpp"

// Most fields of a class record stay zero.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

// The toolkit's texts are not const, though it does not change them.
constexpr char* resource_text(const char* text)
{
    return const_cast<char*>(text);
}

// A row of a widget's resource table. FIELD is that of the instance record.
#define WIDGET_RESOURCE(NAME, CLASS, TYPE, WIDGET, FIELD, DEFAULT_TYPE, DEFAULT)                   \
    {                                                                                              \
        resource_text(NAME), resource_text(CLASS), resource_text(TYPE), sizeof(WIDGET::FIELD),     \
            XtOffsetOf(WIDGET, FIELD), resource_text(DEFAULT_TYPE), (XtPointer)(DEFAULT)           \
    }
