// Reads the source file in blocks. The text goes through the scrubber, unless the option -f is
// given or the first line is "#NO_APP".
#pragma once

#include "scrubber.hpp"

#include <cstdio>
#include <string>

constexpr size_t input_file_buffer_size = 32768;

struct input_file_save {
    FILE* f_in = nullptr;
    std::string file_name;
    bool preprocess = false;
    unsigned lines = 0;   // given to the scrubber so far
    bool in_line = false; // the last line has no newline yet
    app_save scrubber;
};

void input_file_open(const char* name, bool preprocess); // "" is the standard input
void input_file_close();
// Writes the next input_file_buffer_size bytes of text, or fewer, to WHERE. Returns the end of what
// it wrote, or nullptr at the end of the file.
char* input_file_give_next_buffer(char* where);

// Messages of the scrubber. They have their own line numbers, because the scrubber reads ahead.
// LINES_LEFT is the number of newlines in the current block that the scrubber has not read yet.
void warn_in_source(long lines_left, const char* what);
void warn_at_end_of_file(const char* what);
void fail_at_end_of_file(const char* what);

input_file_save input_file_push(); // no file is open afterwards
void input_file_pop(input_file_save&& saved);
