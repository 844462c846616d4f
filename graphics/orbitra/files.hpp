// Pictures and colour maps as files.
#pragma once

#include "pictures.hpp"

// Saves the picture in the file that the options name. On failure, prints the reason and returns
// false.
bool save_to_file(picture& saved);

void dump_colmap();
