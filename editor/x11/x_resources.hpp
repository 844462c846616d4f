// The resource database of a display: what users set for their programs.
#pragma once

#include "x11/x_records.hpp"

#include <string>

extern const char* const x_fallback_resources[]; // for what nobody has set; ends with null

std::string sanitize_resource_name(const char* name); // without what resource names cannot have
void x_check_geometry_resource(Display* display);     // signals when it would break the toolkit

// The names and classes that the resources of a locale begin with; null: there is no display.
struct x_resource_path {
    Display* display;
    std::string names, classes;
};
x_resource_path x_locale_resource_path(Lisp_Object locale, Lisp_Object device);

// For the toolkit, which has colours converted by these.
Boolean x_string_to_pixel_converter(Display* display, XrmValue* arguments, Cardinal* count,
                                    XrmValue* from, XrmValue* to, XtPointer* closure);
void x_free_pixel_destructor(XtAppContext application, XrmValue* to, XtPointer closure,
                             XrmValue* arguments, Cardinal* count);
