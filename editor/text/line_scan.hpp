#pragma once

#include "core/object.hpp"

struct buffer;

// Finds the COUNT-th BYTE after START, or before it if COUNT is negative, and returns the position after that
// byte. If there are fewer up to END, returns END and stores the number missing in SHORTAGE. An END of 0 or less
// means the limit of the accessible region.
int scan_for_byte(const buffer* b, unsigned char byte, int start, int end, int count, int* shortage,
                  bool allow_quit);
inline int scan_for_char(const buffer* b, unsigned char character, int start, int end, int count,
                         int* shortage, bool allow_quit)
{
    return scan_for_byte(b, character, start, end, count, shortage, allow_quit);
}

int scan_to_newline(const buffer* b, int from, int count);
int scan_to_newline_quiet(const buffer* b, int from, int count); // without a quit check
// Like scan_for_byte with LIMIT as END, but returns the position of the newline itself, not the one after it.
int find_line_end_position(const buffer* b, int from, int limit, int count);
