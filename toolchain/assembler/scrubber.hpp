// The scrubber: turns what people write into what the reader expects. No comments, no white space
// but one blank where it matters, characters as numbers.
#pragma once

#include <cstddef>
#include <string>

// Where raw text comes from: stores where a block is and returns its size, 0 at the end.
using scrub_source = size_t (*)(const char** block);

void do_scrub_begin();

// Fills TO with at most SIZE scrubbed bytes, at least some when any are left; SIZE is 16 or more.
size_t do_scrub_chars(scrub_source get, char* to, size_t size);

// What a file that is interrupted by another one has to keep.
struct app_save {
    int state = 0;
    int old_state = 0;
    int add_newlines = 0;
    std::string saved_input;
};

app_save app_push();
void app_pop(app_save&& saved);
