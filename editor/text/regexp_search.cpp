// Looking for the place where a regular expression matches: what is searched, which bytes a match
// can begin with, and the way from one possible start to the next.

#include "text/regexp.hpp"
#include "text/regexp_program.hpp"

#include "core/collector.hpp"
#include "core/quit.hpp"
#include "text/literal_search.hpp"

#include <cstring>
#include <optional>

constexpr int starts_between_quit_checks = 1 << 20;
constexpr int long_text = 1 << 16;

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

namespace {
// Follows the program along all its ways at once, byte by byte.
class fastmap_builder {
    static constexpr int greatest_length = 4;

    struct state {
        int place; // of an instruction that takes a byte next
        int index; // in a literal
    };

    compiled_pattern& pattern;
    Lisp_Object syntax_table;
    std::vector<state> states, next_states;
    std::vector<bool> seen;
    std::vector<int> pending;
    bool may_end = false;
    unsigned char translated_map[256] = {};

    void reach(int start)
    {
        pending.push_back(start);
        while (!pending.empty() && !may_end) {
            int place = pending.back();
            pending.pop_back();
            if (seen[size_t(place)])
                continue;
            seen[size_t(place)] = true;
            const unsigned char* instruction = &pattern.program[place];
            switch (*instruction) {
            case rx_succeed:
            case rx_backref:
                may_end = true;
                break;
            case rx_try:
            case rx_loop:
            case rx_last_loop:
                pending.push_back(jump_target(pattern.program, place));
                pending.push_back(place + jump_size);
                break;
            case rx_jump:
                pending.push_back(jump_target(pattern.program, place));
                break;
            case rx_repeat:
            case rx_repeat_all:
                next_states.push_back({place, 0});
                if (instruction[1] == 0)
                    pending.push_back(place + instruction_size(instruction));
                break;
            default:
                if (rx_any <= *instruction && *instruction <= rx_literal)
                    next_states.push_back({place, 0});
                else
                    pending.push_back(place + instruction_size(instruction));
            }
        }
    }

    void add_bytes(const unsigned char* instruction, unsigned char bit)
    {
        pattern.fastmap_reads_syntax |=
            rx_word_char <= *instruction && *instruction <= rx_not_syntax;
        with_byte_test(instruction, pattern.translate, syntax_table, [&](auto takes) {
            for (int byte = 0; byte < 256; ++byte)
                pattern.fastmap[byte] |= takes((unsigned char)byte) ? bit : 0;
        });
    }

    void take_byte(state s, unsigned char bit)
    {
        const unsigned char* instruction = &pattern.program[s.place];
        if (*instruction == rx_literal) {
            translated_map[instruction[2 + s.index]] |= bit;
            if (s.index + 1 < instruction[1]) {
                next_states.push_back({s.place, s.index + 1});
                return;
            }
        } else if (*instruction == rx_repeat || *instruction == rx_repeat_all) {
            add_bytes(instruction + 2, bit);
            if (!seen[size_t(s.place)])
                next_states.push_back(s);
            seen[size_t(s.place)] = true;
        } else
            add_bytes(instruction, bit);
        reach(s.place + instruction_size(instruction));
    }

    void begin_step()
    {
        next_states.clear();
        seen.assign(size_t(pattern.used), false);
    }

public:
    fastmap_builder(compiled_pattern& pattern, Lisp_Object syntax_table)
        : pattern(pattern), syntax_table(syntax_table)
    {
    }

    void build()
    {
        std::fill_n(pattern.fastmap, 256, 0);
        pattern.fastmap_valid = true;
        pattern.fastmap_reads_syntax = false;
        begin_step();
        reach(0);
        int length = 0;
        for (; length < greatest_length && !may_end; ++length) {
            states.swap(next_states);
            begin_step();
            for (state s : states)
                take_byte(s, (unsigned char)(1 << length));
        }
        pattern.fastmap_length = length;
        for (int byte = 0; byte < 256; ++byte)
            pattern.fastmap[byte] |= translated_map[pattern.translate[byte]];
    }
};
} // namespace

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
        fastmap_builder(*pattern, text.syntax_table).build();
    auto same = [](text_run a, text_run b) { return a.data() == b.data() && a.size() == b.size(); };
    return same(first, text.first) && same(second, text.second);
}

// The first offset from FROM to LAST where a line begins, or LAST + 1.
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

// The first offset from FROM to LAST where a match may begin, or LAST + 1.
int regexp_search::next_start(int from, int last) const
{
    const int length = pattern->fastmap_length;
    if (length == 0)
        return from;
    // Bit N: the last N + 1 bytes may begin a match.
    unsigned fitting = 0;
    const unsigned complete = 1U << (length - 1);
    const unsigned char* map = pattern->fastmap;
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

// The same backward.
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
            fitting = (fitting / 2 | final_byte) & pattern->fastmap[run[i - 1]];
            if (fitting & 1)
                return end;
        }
    return last - 1;
}

// Whether the program can succeed without a look at the instruction at AVOIDED.
static bool can_avoid(const compiled_pattern& pattern, int avoided)
{
    std::vector<bool> seen(size_t(pattern.used));
    std::vector<int> pending{0};
    while (!pending.empty()) {
        int place = pending.back();
        pending.pop_back();
        if (place == avoided || seen[size_t(place)])
            continue;
        seen[size_t(place)] = true;
        int operation = pattern.program[place];
        if (operation == rx_succeed)
            return true;
        if (operation == rx_jump || operation == rx_try)
            pending.push_back(jump_target(pattern.program, place));
        if (operation != rx_jump)
            pending.push_back(place + instruction_size(&pattern.program[place]));
    }
    return false;
}

// The longest text that is in every match, if it is easily found: in a long text it pays to look
// first whether it occurs at all.
static std::span<const unsigned char> required_text(const compiled_pattern& pattern)
{
    std::span<const unsigned char> longest;
    int attempts = 8;
    for (int place = 0; place < pattern.used && attempts > 0;
         place += instruction_size(&pattern.program[place])) {
        const unsigned char* instruction = &pattern.program[place];
        if (*instruction != rx_literal || instruction[1] <= longest.size())
            continue;
        --attempts;
        if (!can_avoid(pattern, place))
            longest = {instruction + 2, instruction[1]};
    }
    return longest;
}

int regexp_search::find(int start, int last)
{
    const bool forward = last >= start;
    if (!pattern->fastmap_valid || pattern->fastmap_reads_syntax)
        fastmap_builder(*pattern, text.syntax_table).build();
    int first = 0;
    if (forward && pattern->program[first] == rx_text_start)
        last = 0;
    while (pattern->program[first] == rx_group_start)
        first += 2;
    const int operation = pattern->program[first];
    const bool by_lines = forward && operation == rx_line_start;
    const bool begins_with_run =
        forward && !pattern->has_backrefs && (operation == rx_repeat || operation == rx_repeat_all);

    std::optional<literal_pattern> required;
    int required_at = -1;
    if (last - start > long_text)
        if (std::span<const unsigned char> bytes = required_text(*pattern); !bytes.empty())
            required.emplace(bytes, pattern->translate, true);

    for (;;) {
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
        int end = match_at(start);
        if (end != no_match)
            return end == match_overflow ? end : start;
        if (begins_with_run && start <= text.size()) {
            // From a later place in the same run of bytes it would go the same ways.
            at.move_to(start);
            with_byte_test(pattern->program + first + 2, pattern->translate, text.syntax_table,
                           [this](auto takes) { at.skip_while(takes); });
            start = at.offset;
        }
        start += forward ? 1 : -1;
    }
}
