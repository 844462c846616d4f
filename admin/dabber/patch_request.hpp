// One request on the command line: an address, the old words expected there, and the new ones.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct patch_request {
    std::string location;      // the symbol or address, without the offset
    bool located = false;      // `address` is already the position in the target
    bool unindexed = false;    // the archive's index does not list the symbol
    unsigned section = 0;      // of the symbol; 0 until it is found
    std::uint64_t member = 0;  // start of the archive member's data in the file
    std::uint32_t offset = 0;  // from the symbol
    std::uint64_t address = 0; // the symbol's value plus offset; later the position in the target
    std::size_t word_size = 0; // 1, 2 or 4 bytes
    // Hexadecimal digits, the highest first; "." matches any digit. After the comparison with the
    // target, these are the digits found there.
    std::vector<std::string> old_words;
    std::vector<std::string> new_words; // as many as old_words, or none

    std::size_t byte_count() const { return old_words.size() * word_size; }
};
