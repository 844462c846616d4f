// The resource database of a display, where users configure their programs.
#pragma once

#include "x11/x_records.hpp"

#include <string>

extern const char* const x_fallback_resources[]; // defaults of the editor; ends with null

std::string sanitize_resource_name(const char* name); // replaces invalid characters
void x_check_geometry_resource(Display* display);     // signals an error if "*geometry" is set

// The X resources for a buffer, a frame, a device or `global' have names and classes with these prefixes.
struct x_resource_path {
    Display* display; // null if there is no X device
    std::string names, classes;
};
x_resource_path x_locale_resource_path(Lisp_Object locale, Lisp_Object device);

// The toolkit calls these to convert colour resources.
Boolean x_string_to_pixel_converter(Display* display, XrmValue* arguments, Cardinal* count,
                                    XrmValue* from, XrmValue* to, XtPointer* closure);
void x_free_pixel_destructor(XtAppContext application, XrmValue* to, XtPointer closure,
                             XrmValue* arguments, Cardinal* count);
