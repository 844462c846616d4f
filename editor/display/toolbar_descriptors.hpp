// Reading and checking the lists that describe toolbars. The documentation of `default-toolbar' in
// toolbar.cpp explains them.
#pragma once

#include "core/object.hpp"

// The values in a descriptor [:style STYLE :size SIZE].
struct toolbar_blank {
    bool raised = true; // the style `3D'
    Lisp_Object size;   // a number of pixels, or nil
};
toolbar_blank toolbar_blank_of(Lisp_Object descriptor);

void check_toolbar_description(Lisp_Object list); // signals an error when LIST is invalid

void define_toolbar_descriptor_primitives();
