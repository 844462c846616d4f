// The stack of inputs: source files, included files and expansions, handed to the reader as
// buffers of whole lines; and the place in the source that all messages name.
#pragma once

#include <cstdio>

struct sb;

extern int macro_nest; // depth of the expansions being read

void input_scrub_begin();
void input_scrub_end();

// The next whole lines: *START is their first byte, the result their end. nullptr at the end of
// the source file. The byte before *START is readable.
char* input_scrub_next_buffer(char** start);

char* input_scrub_new_file(const char* name); // "" is the standard input
void input_scrub_close();                     // the source file, and all that it includes
bool seen_at_least_1_file();

// Read these first; the present input goes on at POSITION afterwards.
char* input_scrub_include_file(const char* name, char* position);
void input_scrub_include_sb(const sb& text, char* position);

void bump_line_counters(); // at each end of a line
// NAME, LINE: what the source says that it was made from. No name: the old one stays. LINE -1
// stays too, -2 goes one back.
void new_logical_line(const char* name, int line);
void koda_where(const char** name, unsigned* line); // no name before the first file
unsigned present_reading(); // another number each time that a file is opened, even the same one
