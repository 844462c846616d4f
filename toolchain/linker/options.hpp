// The command line.
#pragma once

// Acts on all options and names all inputs, in their order: many options concern only the inputs
// that follow them.
void parse_args(int argc, char** argv);
