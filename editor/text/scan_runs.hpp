// Finding the next byte with some property in the contiguous runs of a buffer's text.
#pragma once

#include "text/text.hpp"

// The position of the first byte in [from, to) for which HAS is true, or TO.
template <class Property> int first_with(const buffer* b, int from, int to, Property has)
{
    auto [first, second] = runs_between(b, from, to);
    for (text_run run : {first, second})
        for (unsigned char byte : run) {
            if (has(byte))
                return from;
            ++from;
        }
    return to;
}

// The position after the last byte in [from, to) for which HAS is true, or FROM.
template <class Property> int after_last_with(const buffer* b, int from, int to, Property has)
{
    auto [first, second] = runs_between(b, from, to);
    for (text_run run : {second, first})
        for (size_t i = run.size(); i > 0; --i) {
            if (has(run[i - 1]))
                return to;
            --to;
        }
    return from;
}
