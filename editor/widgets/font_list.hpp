// Fonts as Motif's resources name them: lists, whose entries may be sets.
#pragma once

#include "x11/x_headers.hpp"

#include <vector>

// Those of sets too. The first one draws; what it lacks, x11/x_letters.hpp finds elsewhere.
std::vector<XFontStruct*> fonts_in(XmFontList list);
