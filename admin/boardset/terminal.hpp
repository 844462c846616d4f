// The terminal: its description, and the pause between pages.

#pragma once

// Reads the description of the terminal type; false, with the reason told, when it is no good
// for paging.
bool read_terminal_description();

int terminal_lines();

// Shows --More-- and waits for a key.
void pause_for_more();

void ClearTheScreen();
