#pragma once

#include "windows.hpp"

void Getkey(XKeyEvent& event);
void run_command(char key, plot_window& window);
