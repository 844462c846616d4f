#pragma once

#include <X11/Xlib.h>

void Getkey(XKeyEvent& event);
[[noreturn]] void quit();
