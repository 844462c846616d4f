// The options that must act before anything else is initialised.
#pragma once

struct command_line {
    int argc;
    char** argv;
    int consumed; // words already handled, after the program's name
};

// Handles "-t", "-nw", "-batch" and similar options, and chooses the console type.
command_line handle_early_options(int argc, char** argv, bool supports_displays);
