// Reads commands from standard input, a line each, and replies to them.

#pragma once

// Until the input ends or a command ends it.
void GetCommands();
