// Compares and stores hexadecimal words as little-endian bytes.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

// Returns whether data differs from words. Replaces wildcards in words by the digits found in data;
// with show_data, replaces all digits.
bool compare_words(const unsigned char* data, std::vector<std::string>& words, bool show_data);

void store_new_words(const std::vector<std::string>& words, unsigned char* data);
