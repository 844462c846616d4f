// Finds line ends with the C library's search functions.

#include "text/line_scan.hpp"

#include "core/errors.hpp"
#include "core/quit.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <cstring>

int scan_for_byte(const buffer* b, unsigned char byte, int start, int end, int count, int* shortage,
                  bool allow_quit)
{
    lisp_assert(count != 0);
    bool forward = count > 0;
    if (allow_quit) { // first, since a quit check may change the text
        quit_check();
        start = std::clamp(start, b->begv_char, b->zv_char);
        end = std::min(end, b->zv_char);
    }
    if (end <= 0)
        end = forward ? b->zv_char : b->begv_char;
    int missing = std::abs(count);
    while (missing > 0 && (forward ? start < end : start > end)) {
        auto [first, second] = forward ? runs_between(b, start, end) : runs_between(b, end, start);
        text_run run = forward || second.empty() ? first : second;
        int size = int(run.size());
        auto* found = static_cast<const unsigned char*>(
            forward ? memchr(run.data(), byte, run.size()) : memrchr(run.data(), byte, run.size()));
        if (found) {
            start += int(found - run.data()) + (forward ? 1 : -size);
            --missing;
        } else {
            start += forward ? size : -size;
        }
    }
    if (shortage)
        *shortage = missing;
    return missing > 0 ? end : forward ? start : start + 1;
}

int scan_to_newline(const buffer* b, int from, int count)
{
    return scan_for_byte(b, '\n', from, 0, count, nullptr, true);
}

int scan_to_newline_quiet(const buffer* b, int from, int count)
{
    return scan_for_byte(b, '\n', from, 0, count, nullptr, false);
}

int find_line_end_position(const buffer* b, int from, int limit, int count)
{
    int missing;
    int position = scan_for_byte(b, '\n', from, limit, count, &missing, true);
    return missing == 0 ? position - 1 : position;
}
