// Searching for plain text.
#pragma once

#include "text/regexp.hpp"

// What is searched for. Inside, everything counts in the direction of the search: when that is
// backward, from the last byte.
class literal_pattern {
public:
    // The text is translated before it is compared; TRANSLATE, 256 bytes or null, tells how.
    literal_pattern(std::span<const unsigned char> wanted, const unsigned char* translate,
                    bool forward);

    int length() const { return int(wanted.size()); }
    // Where the first occurrence between FROM and BOUND begins, or, backward, ends; -1: there is
    // none.
    int find(searched_text& text, int from, int bound, bool allow_quit) const;

private:
    template <int direction> int find_folding(const unsigned char* first, int size) const;
    int find_in(text_run window) const;

    std::vector<unsigned char> wanted;
    unsigned char translate[256];
    bool forward, exact;
    bool may_be_last[256],
        may_be_previous[256]; // of the text: fit the last byte, the one before it
};

// Looks from POSITION towards BOUND for the COUNT-th occurrence of WANTED; they do not overlap. The
// result is its far end, and it becomes the match data; 0 when there are fewer.
int search_buffer_for_text(buffer* b, std::span<const unsigned char> wanted, int position,
                           int bound, bool forward, int count, const unsigned char* translate);
