// The parser for linker scripts, version scripts and --defsym options.
#pragma once

enum parser_input {
    input_script,
    input_mri_script,
    input_version_script,
    input_defsym,
};

// Whether a script that replaces the built-in one was read.
extern bool had_script;

// Parses all of the scanner's input as KIND. A syntax error ends the program.
void yyparse(parser_input kind);

void parse_script_file(const char* name, parser_input kind);
