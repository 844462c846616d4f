// Analysing a regular expression's program: the possible first bytes of its matches, and text that every
// match contains.

#include "text/regexp.hpp"
#include "text/regexp_program.hpp"

namespace {
// Follows all paths of the program in parallel, byte by byte.
class fastmap_builder {
    static constexpr int greatest_length = 4;

    struct state {
        int place; // of the next instruction that matches a byte
        int index; // of the next byte in a literal or letter
    };

    compiled_pattern& pattern;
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
        int operation = *instruction, kind = int(syntax_class::word);
        switch (operation) {
        case rx_syntax:
        case rx_not_syntax:
            kind = instruction[1];
            [[fallthrough]];
        case rx_word_char:
        case rx_not_word_char: {
            bool complement = operation == rx_not_syntax || operation == rx_not_word_char;
            for (int i = 0; i < syntax_class_count; ++i)
                pattern.syntax_map[i] |= (i == kind) != complement ? bit : 0;
            pattern.reads_syntax = true;
            break;
        }
        case rx_either:
            for (const unsigned char *one = instruction + 2, *end = one + instruction[1]; one < end;
                 one += instruction_size(one))
                add_bytes(one, bit);
            break;
        default:
            with_test(instruction, pattern.translate, nil, [&](auto takes) {
                for (int byte = 0; byte < 256; ++byte)
                    pattern.fastmap[byte] |= takes((unsigned char)byte) ? bit : 0;
            });
        }
    }

    // The possible values of a byte in a letter, and whether the letter may end or continue after it.
    struct letter_bytes {
        int first, last;
        bool may_end, may_go_on;
    };
    static constexpr letter_bytes any_letter{0x80, 0xff, true, true};

    static letter_bytes bytes_at(int index, character_range range)
    {
        char first[4], last[4];
        int size = put_character(range.first, first);
        if (put_character(range.last, last) != size)
            return any_letter;
        if (index >= size)
            return {0x80, 0x7f, false, false};
        bool ends = index == size - 1;
        if (!std::equal(first, first + index, last))
            return {0x80, 0xff, ends, !ends};
        return {(unsigned char)first[index], (unsigned char)last[index], ends, !ends};
    }

    // INSTRUCTION matches one character, which may have several bytes. S.index is the index of one of them. Adds all
    // possible values of this byte to the fastmap. Returns whether the character can end with this byte.
    bool take_character(const unsigned char* instruction, state s, unsigned char bit)
    {
        bool may_end = false, may_go_on = false;
        if (s.index == 0) {
            add_bytes(instruction, bit);
            may_end = *instruction != rx_set || instruction[1] > 0;
        }
        auto add = [&](letter_bytes bytes) {
            for (int byte = bytes.first; byte <= bytes.last; ++byte)
                pattern.fastmap[byte] |= bit;
            may_end |= bytes.may_end;
            may_go_on |= bytes.may_go_on;
        };
        if (*instruction == rx_set)
            for (int i = 0; i < instruction[2]; ++i)
                add(bytes_at(s.index, range_of_set(instruction, i)));
        else if (pattern.whole_letters && *instruction != rx_literal)
            add(any_letter);
        if (may_go_on)
            next_states.push_back({s.place, s.index + 1});
        return may_end;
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
            if (!take_character(instruction + 2, s, bit))
                return;
            if (!seen[size_t(s.place)])
                next_states.push_back({s.place, 0});
            seen[size_t(s.place)] = true;
        } else if (!take_character(instruction, s, bit)) {
            return;
        }
        reach(s.place + instruction_size(instruction));
    }

    void begin_step()
    {
        next_states.clear();
        seen.assign(size_t(pattern.used), false);
    }

public:
    explicit fastmap_builder(compiled_pattern& pattern) : pattern(pattern) {}

    void build()
    {
        std::fill_n(pattern.fastmap, 256, 0);
        std::fill_n(pattern.syntax_map, syntax_class_count, 0);
        pattern.reads_syntax = false;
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

void build_fastmap(compiled_pattern* pattern)
{
    fastmap_builder(*pattern).build();
}

// Whether the program can succeed without executing the instruction at AVOIDED.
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

std::span<const unsigned char> required_text(const compiled_pattern& pattern)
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
