// Drawing on X displays.
#pragma once

#include "x11/x_records.hpp"

void x_repair_area(frame* f, int x, int y, int width, int height); // the server lost what was there
