// The stack of inputs: source files, included files and expansions, read in buffers of whole lines.
// Also keeps the source file and line that messages show.
#pragma once

#include <cstdio>

struct sb;

extern int macro_nest; // depth of the expansions being read

void input_scrub_begin();
void input_scrub_end();

// Supplies the next whole lines: stores their start in *START and returns their end, or nullptr at
// the end of the source file. The byte before *START is readable.
char* input_scrub_next_buffer(char** start);

char* input_scrub_new_file(const char* name); // "" is the standard input
void input_scrub_close();                     // closes all open source files
bool seen_at_least_1_file();

// If another file included the one being read, continues there: stores the bounds of its next lines
// and returns true.
bool input_scrub_leave_include(char** start, char** end);

// These start to read another file, or TEXT. At its end, the current input continues at POSITION.
char* input_scrub_include_file(const char* name, char* position);
void input_scrub_include_sb(const sb& text, char* position);

void bump_line_counters(); // call this at the end of each line
// Sets the file and line that messages show instead of the real ones. Without NAME, the file stays.
// LINE -1 keeps the line, -2 decrements it.
void new_logical_line(const char* name, int line);
void koda_where(const char** name, unsigned* line); // *NAME is null before the first file
// Returns the number of the current input file. A file that is opened again gets a new number.
unsigned present_reading();
