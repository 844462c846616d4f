// Pictures and colour maps as files.
#pragma once

#include "pictures.hpp"

// Saves the picture as the file that the options name; if that fails, it tells the reason and returns
// false.
bool save_to_file(picture& saved);

void dump_colmap();
