// Searching buffers for plain text (literal_search.hpp).
//
// The text is looked at in windows of contiguous bytes. One that would reach across the gap is
// copied; it is no longer than twice what is searched for.

#include "text/literal_search.hpp"

#include "core/collector.hpp"
#include "core/quit.hpp"
#include "text/match_data.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <cstring>
#include <vector>

constexpr int window_size = 1 << 20; // and a quit check for each

namespace {
// What is searched for. Everything counts in the direction of the search: when that is backward,
// from the last byte.
class literal_pattern {
    std::vector<unsigned char> wanted;
    unsigned char translate[256];
    bool forward, exact;
    int step[256];  // how far to go on when the last byte of the text under the pattern is this one
    int final_step; // when it fits, but what precedes it does not

    template <int direction> int find(const unsigned char* first, int size) const
    {
        const int last = length() - 1;
        for (int i = last; i < size;) {
            int advance = step[first[i * direction]];
            if (advance == 0) {
                int left = last;
                while (left > 0 && translate[first[(i - last + left - 1) * direction]] ==
                                       wanted[size_t(left) - 1])
                    --left;
                if (left == 0)
                    return i - last;
                advance = final_step;
            }
            i += advance;
        }
        return -1;
    }

public:
    literal_pattern(std::span<const unsigned char> text, const unsigned char* equal_bytes,
                    bool forward)
        : wanted(text.begin(), text.end()), forward(forward), exact(!equal_bytes)
    {
        for (int byte = 0; byte < 256; ++byte)
            translate[byte] = equal_bytes ? equal_bytes[byte] : (unsigned char)byte;
        for (unsigned char& byte : wanted)
            byte = translate[byte];
        if (!forward)
            std::reverse(wanted.begin(), wanted.end());
        int steps[256], last = length() - 1;
        std::fill_n(steps, 256, length());
        for (int i = 0; i < last; ++i)
            steps[wanted[size_t(i)]] = last - i;
        final_step = steps[wanted.back()];
        steps[wanted.back()] = 0;
        for (int byte = 0; byte < 256; ++byte)
            step[byte] = steps[translate[byte]];
    }

    int length() const { return int(wanted.size()); }

    // The distance to the first occurrence, or -1.
    int find_in(std::span<const unsigned char> window) const
    {
        if (!forward)
            return find<-1>(window.data() + window.size() - 1, int(window.size()));
        if (!exact)
            return find<1>(window.data(), int(window.size()));
        auto* found = static_cast<const unsigned char*>(
            memmem(window.data(), window.size(), wanted.data(), wanted.size()));
        return found ? int(found - window.data()) : -1;
    }
};
} // namespace

// Returns where the next occurrence begins, in the direction of the search, or 0.
static int find_next(buffer* b, const literal_pattern& pattern, int position, int bound,
                     bool forward)
{
    const int length = pattern.length(), direction = forward ? 1 : -1;
    std::vector<unsigned char> copy;
    for (;;) {
        if (quit_check_is_due()) {
            Lisp_Object buffer = to_lisp(b);
            gc_protect guard(buffer);
            quit_check_slow();
            if (!b->live())
                return 0;
            position = std::clamp(position, b->begv_char, b->zv_char);
            bound = std::clamp(bound, b->begv_char, b->zv_char);
        }
        int left = (bound - position) * direction;
        if (left < length)
            return 0;
        int size = std::min(left, window_size + length);
        int to_gap = (b->text->gap_start - position) * direction;
        if (0 < to_gap && to_gap < size)
            size = to_gap >= length ? to_gap : std::min(size, to_gap + length - 1);

        int from = forward ? position : position - size;
        auto [window, rest] = runs_between(b, from, from + size);
        if (!rest.empty()) {
            copy.resize(size_t(size));
            copy_text(b, from, from + size, copy.data());
            window = copy;
        }
        int distance = pattern.find_in(window);
        if (distance >= 0)
            return position + distance * direction;
        position += (size - length + 1) * direction;
    }
}

int search_literally(buffer* b, std::span<const unsigned char> text, int position, int bound,
                     bool forward, int count, const unsigned char* translate)
{
    literal_pattern pattern(text, translate, forward);
    int length = pattern.length();
    for (; count > 0; --count) {
        position = find_next(b, pattern, position, bound, forward);
        if (position == 0)
            return 0;
        position += forward ? length : -length;
    }
    store_match_registers(b, forward ? position - length : position, length);
    return position;
}
