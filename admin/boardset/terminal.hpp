// The terminal: its description, and the pause between pages.

#pragma once

// Reads the description of the terminal type. Returns false, after printing the reason, if it does
// not allow paging.
bool read_terminal_description();

int terminal_lines();

// Shows --More-- and waits for a key.
void pause_for_more();

void ClearTheScreen();
