// Searches a text for a match of a regular expression.

#include "text/regexp.hpp"
#include "text/regexp_program.hpp"

#include "core/collector.hpp"
#include "core/quit.hpp"
#include "text/literal_search.hpp"

#include <cstring>
#include <optional>

constexpr int starts_between_quit_checks = 1 << 20;
constexpr int long_text = 1 << 16;
constexpr int many_attempts = 32;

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

regexp_search::regexp_search(compiled_pattern* pattern, searched_text& text, int stop,
                             bool allow_quit)
    : pattern(pattern), text(text), stop(stop), allow_quit(allow_quit), at(text, stop)
{
}

// Runs pending Lisp code. It may remove the pattern from the cache, so this search continues with a copy. Returns
// false if the text has moved.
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
    at = text_cursor(text, stop);
    prepare_first_bytes();
    auto same = [](text_run a, text_run b) { return a.data() == b.data() && a.size() == b.size(); };
    return same(first, text.first) && same(second, text.second);
}

void regexp_search::prepare_first_bytes()
{
    first_bytes = pattern->fastmap;
    if (!pattern->reads_syntax)
        return;
    for (int byte = 0; byte < 256; ++byte)
        own_first_bytes[byte] =
            pattern->fastmap[byte] |
            pattern->syntax_map[int(syntax_of(text.syntax_table, (unsigned char)byte).kind())];
    first_bytes = own_first_bytes;
}

// The first offset from FROM to LAST at which a line starts, or LAST + 1.
int regexp_search::next_line(int from, int last) const
{
    if (from == 0)
        return 0;
    auto [first, second] = text.between(from - 1, last);
    for (text_run run : {first, second}) {
        const void* found = run.empty() ? nullptr : std::memchr(run.data(), '\n', run.size());
        if (found)
            return from + int(static_cast<const unsigned char*>(found) - run.data());
        from += int(run.size());
    }
    return last + 1;
}

// The first offset from FROM to LAST at which a match may start, or LAST + 1.
int regexp_search::next_start(int from, int last) const
{
    const int length = pattern->fastmap_length;
    if (length == 0)
        return from;
    // Bit N is set if a match can begin with the last N + 1 bytes read.
    unsigned fitting = 0;
    const unsigned complete = 1U << (length - 1);
    const unsigned char* map = first_bytes;
    auto [first, second] = text.between(from, std::max(from, std::min(last + length, stop)));
    for (text_run run : {first, second}) {
        for (size_t i = 0; i < run.size(); ++i) {
            fitting = (2 * fitting + 1) & map[run[i]];
            if (fitting & complete)
                return from + int(i) + 1 - length;
        }
        from += int(run.size());
    }
    return last + 1;
}

// The first offset from FROM back to LAST at which a match may start, or LAST - 1.
int regexp_search::previous_start(int from, int last) const
{
    const int length = pattern->fastmap_length;
    if (length == 0)
        return from;
    unsigned fitting = 0;
    const unsigned final_byte = 1U << (length - 1);
    int end = std::max(last, std::min(from + length, stop));
    auto [first, second] = text.between(last, end);
    for (text_run run : {second, first})
        for (size_t i = run.size(); i > 0; --i) {
            --end;
            fitting = (fitting / 2 | final_byte) & first_bytes[run[i - 1]];
            if (fitting & 1)
                return end;
        }
    return last - 1;
}

// If a repetition like `a*' or `\(a\|b\)*' begins at PLACE, returns its rx_repeat or rx_repeat_all instruction. For
// `a*', this is the instruction at PLACE. For `\(a\|b\)*', it comes after an rx_try at PLACE.
static const unsigned char* run_at(const unsigned char* program, int place)
{
    auto is_run = [](int operation) {
        return operation == rx_repeat || operation == rx_repeat_all;
    };
    if (is_run(program[place]))
        return program + place;
    const unsigned char* run = program + place + jump_size;
    if (program[place] != rx_try || !is_run(*run))
        return nullptr;
    const unsigned char* next = run + instruction_size(run);
    bool is_optional = *next == rx_group_byte && jump_target(program, place) == next + 2 - program;
    return is_optional ? run : nullptr;
}

int regexp_search::find(int start, int last)
{
    const bool forward = last >= start;
    prepare_first_bytes();
    int first = 0;
    if (forward && pattern->program[first] == rx_text_start)
        last = 0;
    while (pattern->program[first] == rx_group_start)
        first += 2;
    const bool by_lines = forward && pattern->program[first] == rx_line_start;
    const unsigned char* run =
        forward && !pattern->has_backrefs ? run_at(pattern->program, first) : nullptr;

    // In a long text, or after many failed attempts, first search for a literal text that every match contains.
    std::optional<literal_pattern> required;
    int required_at = -1;
    bool may_require = forward;

    for (int attempts = 0;; ++attempts) {
        if (may_require && (last - start > long_text || attempts == many_attempts)) {
            may_require = false;
            if (std::span<const unsigned char> bytes = required_text(*pattern); !bytes.empty())
                required.emplace(bytes, pattern->translate, true);
        }
        if (allow_quit && quit_check_is_due())
            let_lisp_run();
        if (forward)
            last = std::min(last, text.size());
        else
            start = std::min(start, text.size());
        if (forward ? start > last : start < last)
            return no_match;
        if (required && required_at < start) {
            required_at = required->find(text, start, stop, false);
            if (required_at < 0)
                return no_match;
        }
        int chunk_end = forward ? std::min(last, start + starts_between_quit_checks)
                                : std::max(last, start - starts_between_quit_checks);
        start = by_lines  ? next_line(start, chunk_end)
                : forward ? next_start(start, chunk_end)
                          : previous_start(start, chunk_end);
        if (forward ? start > chunk_end : start < chunk_end)
            continue;
        bool is_within_letter = character_start(start) < start;
        int end = is_within_letter ? no_match : match_at(start);
        if (end != no_match)
            return end == match_overflow ? end : start;
        // Some patterns start with a repetition, as in `a*b'. If such a pattern does not match at the first a of
        // `aaa', it does not match at the others either. Skip them.
        if (run && !is_within_letter && start <= text.size())
            start = end_of_run(start, run + 2);
        start = forward ? character_end(start) : start - 1;
    }
}
