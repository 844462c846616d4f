// Looking for the place where a regular expression matches: what is searched, which bytes a match
// can begin with, and the way from one possible start to the next.

#include "text/regexp.hpp"
#include "text/regexp_program.hpp"

#include "core/collector.hpp"
#include "core/quit.hpp"

#include <cstring>

constexpr int starts_between_quit_checks = 1 << 20;

// ---- The text

searched_text::searched_text(buffer* b) : owner(b)
{
    fetch();
}

searched_text::searched_text(Lisp_Object string, buffer* syntax_buffer, int offset, int length)
    : string(string), offset(offset), length(length), owner(syntax_buffer)
{
    fetch();
}

searched_text::searched_text(const unsigned char* bytes, int length, buffer* syntax_buffer)
    : bytes(bytes), length(length), owner(syntax_buffer)
{
    fetch();
}

void searched_text::fetch()
{
    bool live = owner->live();
    syntax_table = live ? owner->syntax_table : standard_syntax_table;
    point = live ? owner->point_char - owner->begv_char : 0;
    second = {};
    if (bytes)
        first = {bytes, size_t(length)};
    else if (is_string(string)) {
        int size = as_string(string).size, from = std::min(offset, size);
        int to = length < 0 ? size : std::min(size, from + length);
        first = {reinterpret_cast<unsigned char*>(as_string(string).data) + from,
                 size_t(to - from)};
    } else if (live) {
        text_runs runs = runs_between(owner, owner->begv_char, owner->zv_char);
        first = runs.first;
        second = runs.second;
    } else
        first = {};
}

text_runs searched_text::between(int from, int to) const
{
    int boundary = int(first.size());
    if (to <= boundary)
        return {first.subspan(size_t(from), size_t(to - from)), {}};
    if (from >= boundary)
        return {second.subspan(size_t(from - boundary), size_t(to - from)), {}};
    return {first.subspan(size_t(from)), second.first(size_t(to - boundary))};
}

void searched_text::let_lisp_run()
{
    Lisp_Object buffer = to_lisp(owner);
    gc_protect guard(buffer, string);
    quit_check_slow();
    fetch();
}

// ---- Where a match can begin

void build_fastmap(compiled_pattern* pattern, Lisp_Object syntax_table)
{
    const unsigned char* program = pattern->program;
    std::fill_n(pattern->fastmap, 256, false);
    pattern->fastmap_valid = true;
    pattern->fastmap_reads_syntax = pattern->may_match_empty = false;
    pattern->only_first_byte = -1;
    std::vector<int> pending{0};
    std::vector<bool> seen(size_t(pattern->used));

    auto add_bytes_of = [&](const unsigned char* instruction) {
        pattern->fastmap_reads_syntax |=
            rx_word_char <= *instruction && *instruction <= rx_not_syntax;
        with_byte_test(instruction, pattern->translate, syntax_table, [&](auto takes) {
            for (int byte = 0; byte < 256; ++byte)
                pattern->fastmap[byte] |= takes((unsigned char)byte);
        });
    };

    while (!pending.empty()) {
        int place = pending.back();
        pending.pop_back();
        while (!seen[size_t(place)]) {
            seen[size_t(place)] = true;
            const unsigned char* instruction = program + place;
            int next = place + instruction_size(instruction);
            switch (*instruction) {
            case rx_succeed:
            case rx_backref:
                pattern->may_match_empty = true;
                return;
            case rx_jump:
                next = jump_target(program, place);
                break;
            case rx_try:
                pending.push_back(jump_target(program, place));
                break;
            case rx_repeat:
            case rx_repeat_all:
                add_bytes_of(instruction + 2);
                if (instruction[1] == 1)
                    next = place;
                break;
            default:
                if (rx_any <= *instruction && *instruction <= rx_literal) {
                    add_bytes_of(instruction);
                    next = place;
                }
            }
            place = next;
        }
    }
    if (std::count(pattern->fastmap, pattern->fastmap + 256, true) == 1)
        pattern->only_first_byte =
            int(std::find(pattern->fastmap, pattern->fastmap + 256, true) - pattern->fastmap);
}

regexp_search::regexp_search(compiled_pattern* pattern, searched_text& text, int stop,
                             bool allow_quit)
    : pattern(pattern), text(text), stop(stop), allow_quit(allow_quit), at(text, stop)
{
}

// Other searches reuse the pattern's place in the cache, so this one goes on with a copy. False
// when the text is elsewhere now.
bool regexp_search::let_lisp_run()
{
    if (pattern != &kept_pattern) {
        kept_pattern = *pattern;
        kept_program.assign(pattern->program, pattern->program + pattern->used);
        kept_pattern.program = kept_program.data();
        pattern = &kept_pattern;
    }
    text_run first = text.first, second = text.second;
    text.let_lisp_run();
    stop = std::min(stop, text.size());
    if (pattern->fastmap_valid && pattern->fastmap_reads_syntax)
        build_fastmap(pattern, text.syntax_table);
    auto same = [](text_run a, text_run b) { return a.data() == b.data() && a.size() == b.size(); };
    return same(first, text.first) && same(second, text.second);
}

// The first offset from FROM to LAST where a match may begin, or LAST + 1.
int regexp_search::next_start(int from, int last) const
{
    auto find = [&](int start, int end, auto find_in_run) {
        auto [first, second] = text.between(start, end);
        for (text_run run : {first, second}) {
            size_t found = run.empty() ? 0 : find_in_run(run);
            start += int(found);
            if (found < run.size())
                break;
        }
        return start;
    };
    auto find_byte = [](unsigned char byte) {
        return [byte](text_run run) {
            auto* found =
                static_cast<const unsigned char*>(std::memchr(run.data(), byte, run.size()));
            return found ? size_t(found - run.data()) : run.size();
        };
    };
    auto find_in_map = [map = pattern->fastmap](text_run run) {
        auto has = [map](unsigned char byte) { return map[byte]; };
        return size_t(std::find_if(run.begin(), run.end(), has) - run.begin());
    };

    if (only_line_starts)
        return from == 0 ? 0 : find(from - 1, last, find_byte('\n')) + 1;
    if (pattern->may_match_empty)
        return from;
    int end = std::min(last + 1, text.size());
    int found = pattern->only_first_byte < 0
                    ? find(from, end, find_in_map)
                    : find(from, end, find_byte((unsigned char)pattern->only_first_byte));
    return found < end ? found : last + 1;
}

// The same backward.
int regexp_search::previous_start(int from, int last) const
{
    if (pattern->may_match_empty)
        return from;
    auto [first, second] = text.between(last, std::min(from + 1, text.size()));
    int end = last + int(first.size() + second.size());
    for (text_run run : {second, first})
        for (size_t i = run.size(); i > 0; --i, --end)
            if (pattern->fastmap[run[i - 1]])
                return end - 1;
    return last - 1;
}

int regexp_search::find(int start, int last)
{
    const bool forward = last >= start;
    if (!pattern->fastmap_valid || pattern->fastmap_reads_syntax)
        build_fastmap(pattern, text.syntax_table);
    const unsigned char* first = pattern->program;
    if (forward && *first == rx_text_start)
        last = 0;
    while (*first == rx_group_start)
        first += instruction_size(first);
    only_line_starts = forward && *first == rx_line_start;
    // What begins with `.*' and fails would also fail further on in the same line.
    bool skip_lines = forward && !pattern->has_backrefs && first[2] == rx_any &&
                      (*first == rx_repeat || *first == rx_repeat_all);

    for (;;) {
        if (allow_quit && quit_check_is_due())
            let_lisp_run();
        if (forward)
            last = std::min(last, text.size());
        else
            start = std::min(start, text.size());
        if (forward ? start > last : start < last)
            return no_match;
        int chunk_end = forward ? std::min(last, start + starts_between_quit_checks)
                                : std::max(last, start - starts_between_quit_checks);
        start = forward ? next_start(start, chunk_end) : previous_start(start, chunk_end);
        if (forward ? start > chunk_end : start < chunk_end)
            continue;
        int end = match_at(start);
        if (end != no_match)
            return end == match_overflow ? end : start;
        start += forward ? 1 : -1;
        only_line_starts |= skip_lines;
    }
}
