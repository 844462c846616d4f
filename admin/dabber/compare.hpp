// Hexadecimal words against bytes, the lowest byte first.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

// Whether DATA differs from WORDS. Each wildcard gets the digit found there, and with SHOW_DATA
// so does every other digit that differs.
bool compare_words(const unsigned char* data, std::vector<std::string>& words, bool show_data);

void store_new_words(const std::vector<std::string>& words, unsigned char* data);
