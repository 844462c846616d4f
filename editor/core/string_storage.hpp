// Functions of the string storage for start-up, the collector and the dump.
#pragma once

#include "core/object.hpp"

void early_setup_string_storage();
void define_string_storage_primitives();

// After marking, the collector calls compact_string_text, and then sweep_string_headers.
void compact_string_text();
struct string_statistics {
    int live, free, short_count, text_blocks;
    int64_t bytes, short_bytes;
};
string_statistics sweep_string_headers();

void clear_free_string_text(); // so that a dump contains no old text
