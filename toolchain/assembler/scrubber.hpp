// The scrubber: simplifies source text for the statement reader. It removes comments and
// needless white space, and replaces character constants by their numbers.
#pragma once

#include <cstddef>
#include <string>

// Supplies raw text: stores the address of a block and returns its size, 0 at the end.
using scrub_source = size_t (*)(const char** block);

void do_scrub_begin();

// Writes up to SIZE scrubbed bytes (SIZE >= 8) to TO. Returns their number, 0 at the end.
size_t do_scrub_chars(scrub_source get, char* to, size_t size);

// The character that a backslash and LETTER stand for, as in \n; -1 if there is none.
int escaped_control(int letter);

// The scrubber's state, saved while another file is read.
struct app_save {
    int state = 0;
    int old_state = 0;
    int add_newlines = 0;
    std::string saved_input;
};

app_save app_push();
void app_pop(app_save&& saved);
