// Motif font lists. Their entries are fonts or font sets.
#pragma once

#include "x11/x_headers.hpp"

#include <vector>

// Return all fonts, including those in sets.
std::vector<XFontStruct*> fonts_in(XmFontList list);
