// The assembly listing: recorded while the source is read, printed at the end.
#pragma once

#include <string>

struct fragS;
struct list_info_struct;

extern list_info_struct* listing_tail; // the line being read

void listing_file(const char* name);
void listing_newline(const char* position); // call this at each statement
void listing_message(const char* file, unsigned line, const std::string& text);
void listing_source_line(unsigned line); // the next code is from LINE of the high-level source
void listing_source_file(const char* name);
bool listing_print(const char* name); // nullptr: standard output; returns false if writing fails

// Handlers of directives.
void listing_eject(int);
void listing_flags(int);
void listing_list(int on); // 0: off, 1: on, 2: off after the current line
void listing_nopage(int);
void listing_psize(int width_only);
void listing_title(int subtitle);
