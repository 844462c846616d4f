// Compares and stores hexadecimal words as little-endian bytes.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

// Whether data differs from words. Puts the digits found in data in place of wildcards, and with
// show_data in place of all digits that differ.
bool compare_words(const unsigned char* data, std::vector<std::string>& words, bool show_data);

void store_new_words(const std::vector<std::string>& words, unsigned char* data);
