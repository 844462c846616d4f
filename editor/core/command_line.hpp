// Sorting the command line, and the options that must act before anything else exists.
#pragma once

struct command_line {
    int argc;
    char** argv;
    int consumed; // words that were dealt with, behind the program's name
};

// What "-t", "-nw" and "-batch" ask for is done, and the console type chosen. A program that knows no
// displays leaves their options to Lisp.
command_line handle_early_options(int argc, char** argv, bool knows_displays);
