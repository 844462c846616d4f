// Finding the COUNT-th occurrence of a character, above all of a newline.
#pragma once

#include "core/object.hpp"

struct buffer;

// The position behind the COUNT-th BYTE in [START, END), or for a negative COUNT behind the
// -COUNT-th before START in [END, START). When there are fewer it is END, and SHORTAGE tells how
// many are missing. An END of 0 or less is that of the accessible region.
int scan_for_byte(buffer* b, unsigned char byte, int start, int end, int count, int* shortage,
                  bool allow_quit);
inline int scan_for_char(buffer* b, unsigned char character, int start, int end, int count,
                         int* shortage, bool allow_quit)
{
    return scan_for_byte(b, character, start, end, count, shortage, allow_quit);
}

int scan_to_newline(buffer* b, int from, int count);
int scan_to_newline_quiet(buffer* b, int from, int count); // without a quit check
// The position of the COUNT-th newline; LIMIT when there are fewer before it.
int find_line_end_position(buffer* b, int from, int limit, int count);
