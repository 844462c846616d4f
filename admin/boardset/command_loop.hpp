// Reads commands from standard input, one per line, and replies to them.

#pragma once

// Runs until the input ends or a command quits.
void GetCommands();
