#include "compare.hpp"

#include <cstdlib>

bool compare_words(const unsigned char* data, std::vector<std::string>& words, bool show_data)
{
    bool differs = false;
    for (std::string& word : words) {
        const size_t size = word.size() / 2;
        for (size_t i = 0; i < word.size(); ++i) {
            const unsigned char byte = data[size - 1 - i / 2];
            const char found = "0123456789abcdef"[i % 2 == 0 ? byte >> 4 : byte & 15];
            const bool wildcard = word[i] == '.';
            if (word[i] != found && !wildcard)
                differs = true;
            if (wildcard || show_data)
                word[i] = found;
        }
        data += size;
    }
    return differs;
}

void store_new_words(const std::vector<std::string>& words, unsigned char* data)
{
    for (const std::string& word : words) {
        unsigned long value = std::strtoul(word.c_str(), nullptr, 16);
        for (size_t i = 0; i < word.size() / 2; ++i, value >>= 8)
            *data++ = value;
    }
}
