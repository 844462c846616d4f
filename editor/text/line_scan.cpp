// Finds line ends with the C library's search functions.

#include "text/line_scan.hpp"

#include "core/errors.hpp"
#include "core/quit.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <cstring>

// These two functions return the index after the *MISSING-th BYTE in RUN, or -1 if RUN has fewer.
// They subtract the number of bytes found from *MISSING.
static ptrdiff_t find_forward(text_run run, unsigned char byte, int* missing)
{
    const unsigned char *from = run.data(), *end = from + run.size();
    while (from < end) {
        auto* found = static_cast<const unsigned char*>(memchr(from, byte, size_t(end - from)));
        if (!found)
            break;
        from = found + 1;
        if (--*missing == 0)
            return from - run.data();
    }
    return -1;
}

static ptrdiff_t find_backward(text_run run, unsigned char byte, int* missing)
{
    size_t size = run.size();
    while (size > 0) {
        auto* found = static_cast<const unsigned char*>(memrchr(run.data(), byte, size));
        if (!found)
            break;
        size = size_t(found - run.data());
        if (--*missing == 0)
            return ptrdiff_t(size) + 1;
    }
    return -1;
}

static int scan_runs(const buffer* b, unsigned char byte, int start, int end, bool forward,
                     int* missing)
{
    if (forward ? start >= end : start <= end)
        return end;
    int from = forward ? start : end;
    auto [first, second] = runs_between(b, from, forward ? end : start);
    int second_from = from + int(first.size());
    ptrdiff_t found;
    if (forward) {
        if ((found = find_forward(first, byte, missing)) >= 0)
            return from + int(found);
        if ((found = find_forward(second, byte, missing)) >= 0)
            return second_from + int(found);
    } else {
        if ((found = find_backward(second, byte, missing)) >= 0)
            return second_from + int(found);
        if ((found = find_backward(first, byte, missing)) >= 0)
            return from + int(found);
    }
    return end;
}

int scan_for_byte(buffer* b, unsigned char byte, int start, int end, int count, int* shortage,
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
    int missing = forward ? count : -count;
    int position = scan_runs(b, byte, start, end, forward, &missing);
    if (shortage)
        *shortage = missing;
    return position;
}

int scan_to_newline(buffer* b, int from, int count)
{
    return scan_for_byte(b, '\n', from, 0, count, nullptr, true);
}

int scan_to_newline_quiet(buffer* b, int from, int count)
{
    return scan_for_byte(b, '\n', from, 0, count, nullptr, false);
}

int find_line_end_position(buffer* b, int from, int limit, int count)
{
    int missing;
    int position = scan_for_byte(b, '\n', from, limit, count, &missing, true);
    return missing == 0 ? position - 1 : position;
}
