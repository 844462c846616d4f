// One group of the command line: a place, the words expected there and those to put there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct patch_request {
    std::string location;      // without its offset
    bool located = false;      // address is final; true from the start for a numeric place
    bool unindexed = false;    // the archive's index does not list the symbol
    unsigned section = 0;      // of the symbol; 0 while none was found
    std::uint64_t member = 0;  // where the data of the archive member begins; 0 in other files
    std::uint32_t offset = 0;  // from the symbol
    std::uint64_t address = 0; // of the symbol and its offset; in the end the place in the target
    std::size_t word_size = 0; // 1, 2 or 4 bytes
    // Hexadecimal digits, the highest first; "." stands for any digit. They are rewritten
    // with the digits found in the target.
    std::vector<std::string> old_words;
    std::vector<std::string> new_words; // as many, or none

    std::size_t byte_count() const { return old_words.size() * word_size; }
};
