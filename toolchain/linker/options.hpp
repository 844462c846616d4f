#pragma once

// Processes options and inputs in order, since many options affect only the inputs after them.
void parse_args(int argc, char** argv);
