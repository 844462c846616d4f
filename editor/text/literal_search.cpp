// Searching for plain text (literal_search.hpp).
//
// The text is searched in pieces of contiguous bytes, called windows here. Only a short piece across the gap is copied.

#include "text/literal_search.hpp"

#include "core/quit.hpp"
#include "text/match_data.hpp"

#include <cstring>

constexpr int window_size = 1 << 20; // bytes to search between two quit checks

literal_pattern::literal_pattern(std::span<const unsigned char> text,
                                 const unsigned char* translation, bool forward)
    : wanted(text.begin(), text.end()), forward(forward), exact(true)
{
    if (!forward)
        std::reverse(wanted.begin(), wanted.end());
    int sources[256] = {}; // the number of bytes translated to each byte
    for (int i = 0; i < 256; ++i) {
        translate[i] = translation ? translation[i] : (unsigned char)i;
        ++sources[translate[i]];
        may_be_last[i] = translate[i] == wanted.back();
        may_be_previous[i] = length() == 1 || translate[i] == wanted[wanted.size() - 2];
    }
    for (unsigned char byte : wanted)
        exact &= translate[byte] == byte && sources[byte] == 1;
}

// For speed, compares the last two bytes first. They rarely match, so the inner loop seldom runs.
template <int direction>
int literal_pattern::find_folding(const unsigned char* first, int size) const
{
    const int last = length() - 1, previous = std::min(last, 1);
    for (int i = last; i < size; ++i) {
        if (!(may_be_last[first[i * direction]] &
              may_be_previous[first[(i - previous) * direction]]))
            continue;
        int left = last;
        while (left > 0 &&
               translate[first[(i - last + left - 1) * direction]] == wanted[size_t(left) - 1])
            --left;
        if (left == 0)
            return i - last;
    }
    return -1;
}

// The distance from where the search begins to the first occurrence, or -1.
int literal_pattern::find_in(text_run window) const
{
    if (!forward)
        return find_folding<-1>(window.data() + window.size() - 1, int(window.size()));
    if (!exact)
        return find_folding<1>(window.data(), int(window.size()));
    auto* found = static_cast<const unsigned char*>(
        memmem(window.data(), window.size(), wanted.data(), wanted.size()));
    return found ? int(found - window.data()) : -1;
}

int literal_pattern::find(searched_text& text, int from, int bound, bool allow_quit) const
{
    const int direction = forward ? 1 : -1;
    std::vector<unsigned char> copy;
    for (;;) {
        if (allow_quit && quit_check_is_due()) {
            text.let_lisp_run();
            from = std::min(from, text.size());
            bound = std::min(bound, text.size());
        }
        int left = (bound - from) * direction;
        if (left < length())
            return -1;
        int size = std::min(left, window_size + length());
        int to_gap = (int(text.first.size()) - from) * direction;
        if (0 < to_gap && to_gap < size)
            size = to_gap >= length() ? to_gap : std::min(size, to_gap + length() - 1);

        int start = forward ? from : from - size;
        auto [window, rest] = text.between(start, start + size);
        if (!rest.empty()) {
            copy.assign(window.begin(), window.end());
            copy.insert(copy.end(), rest.begin(), rest.end());
            window = copy;
        }
        int distance = find_in(window);
        if (distance >= 0)
            return from + distance * direction;
        from += (size - length() + 1) * direction;
    }
}

int search_buffer_for_text(buffer* b, std::span<const unsigned char> wanted, int position,
                           int bound, bool forward, int count, const unsigned char* translate)
{
    std::vector<unsigned char> translated(wanted.begin(), wanted.end());
    if (translate)
        for (unsigned char& byte : translated)
            byte = translate[byte];
    literal_pattern pattern(translated, translate, forward);
    searched_text text(b);
    int length = pattern.length(), offset = position - b->begv_char;
    for (; count > 0; --count) {
        offset = pattern.find(text, offset, bound - b->begv_char, true);
        if (offset < 0)
            return 0;
        offset += forward ? length : -length;
    }
    position = b->begv_char + offset;
    store_match_registers(b, forward ? position - length : position, length);
    return position;
}
