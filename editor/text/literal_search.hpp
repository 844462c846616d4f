// Searching buffers for plain text.
#pragma once

#include "core/object.hpp"

#include <span>

struct buffer;

// Looks from POSITION towards BOUND, forward or backward, for the COUNT-th occurrence of TEXT; they
// do not overlap. The result is its far end, and it becomes the match data; 0 when there are fewer.
// TRANSLATE, 256 bytes or null, tells which bytes are equal.
int search_literally(buffer* b, std::span<const unsigned char> text, int position, int bound,
                     bool forward, int count, const unsigned char* translate);
