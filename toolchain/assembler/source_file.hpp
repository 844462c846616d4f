// The source file being read, in blocks, scrubbed unless it says that it need not be.
#pragma once

#include "scrubber.hpp"

#include <cstdio>
#include <string>

constexpr size_t input_file_buffer_size = 32768;

struct input_file_save {
    FILE* f_in = nullptr;
    std::string file_name;
    bool preprocess = false;
    unsigned lines = 0;   // that were given to the scrubber
    bool in_line = false; // the last one has no end yet
    app_save scrubber;
};

void input_file_open(const char* name, bool preprocess); // "" is the standard input
void input_file_close();
// Reads at most a block to WHERE. Returns its end, nullptr at the end of the file.
char* input_file_give_next_buffer(char* where);

// The scrubber is ahead of the reader, whose lines the other messages name.
void warn_in_source(long lines_behind, const char* what); // counted to the end of the block
void warn_at_end_of_file(const char* what);
void fail_at_end_of_file(const char* what);

input_file_save input_file_push(); // no file is open then
void input_file_pop(input_file_save&& saved);
