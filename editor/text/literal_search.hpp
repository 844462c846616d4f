// Searching for plain text.
#pragma once

#include "text/regexp.hpp"

// The text to find. For a backward search, its bytes are stored in reverse order.
class literal_pattern {
public:
    // TRANSLATE (256 bytes, or null) is applied to the searched text. WANTED must already be translated.
    literal_pattern(std::span<const unsigned char> wanted, const unsigned char* translate,
                    bool forward);

    int length() const { return int(wanted.size()); }
    // Returns the start of the first occurrence between FROM and BOUND, or -1 if there is none.
    // A backward search returns the end of the occurrence.
    int find(searched_text& text, int from, int bound, bool allow_quit) const;

private:
    template <int direction> int find_folding(const unsigned char* first, int size) const;
    int find_in(text_run window) const;

    std::vector<unsigned char> wanted;
    unsigned char translate[256];
    bool forward, exact;
    // may_be_last[B]: whether a byte B in the searched text matches the last byte of WANTED.
    // may_be_previous[B]: whether B matches the second-last byte of WANTED; true if WANTED has only one byte.
    bool may_be_last[256], may_be_previous[256];
};

// Searches from POSITION towards BOUND for the COUNT-th occurrence of WANTED, without overlaps. Stores it in
// the match data. Returns its end (its start if the search is backward), or 0 if there are fewer.
int search_buffer_for_text(buffer* b, std::span<const unsigned char> wanted, int position,
                           int bound, bool forward, int count, const unsigned char* translate);
