// Motif font lists. Their entries are fonts or font sets.
#pragma once

#include "x11/x_headers.hpp"

#include <vector>

// All fonts, also those in sets. Text uses the first; x11/x_letters.hpp finds what that lacks.
std::vector<XFontStruct*> fonts_in(XmFontList list);
