// Compares and stores hexadecimal words as little-endian bytes.
#pragma once

#include <string>
#include <vector>

// Returns whether the data differs from the words. Replaces wildcards in the words by the digits
// found in the data; with show_data, replaces all digits.
bool compare_words(const unsigned char* data, std::vector<std::string>& words, bool show_data);

void store_new_words(const std::vector<std::string>& words, unsigned char* data);
