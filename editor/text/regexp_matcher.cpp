// Running a regular expression's program at one position in the text.
//
// Alternatives that may be tried later are on a stack. The repetition of a single character takes one entry,
// however long it is.

#include "text/regexp.hpp"
#include "text/regexp_program.hpp"

#include "core/quit.hpp"

constexpr int most_alternatives = 1 << 20;
constexpr int failures_between_quit_checks = 65536;
constexpr int text_moved = -3;

int regexp_search::match_at(int start)
{
    int end;
    do
        end = start > text.size() ? no_match : run_program(start);
    while (end == text_moved);
    return end;
}

// ---- The text

text_cursor::text_cursor(const searched_text& text, int stop)
    : runs{text.first.data(), text.second.data()}, boundary(int(text.first.size())), stop(stop)
{
    if (text.second.empty())
        runs[1] = runs[0];
    else
        runs[1] -= boundary;
}

// The character at OFFSET. Only for patterns with whole_letters.
character regexp_search::character_at(int offset) const
{
    return ::character_at(offset, text.size(), [this](int place) { return at.byte_at(place); });
}

// The start of the character that contains OFFSET.
int regexp_search::character_start(int offset) const
{
    if (!pattern->whole_letters || offset == text.size() || at.byte_at(offset) < 0x80)
        return offset;
    return beginning_of_character(offset, text.size(),
                                  [this](int place) { return at.byte_at(place); });
}
// The end of the character that starts at OFFSET.
int regexp_search::character_end(int offset) const
{
    return offset +
           (pattern->whole_letters && offset < text.size() ? character_at(offset).bytes : 1);
}

// Matches the character at the cursor, which is outside ASCII, if it passes TEST.
template <class Test> bool regexp_search::take_letter(Test test)
{
    auto [bytes, code] = character_at(at.offset);
    if (bytes > stop - at.offset || !test(code))
        return false;
    at.move_to(at.offset + bytes);
    return true;
}

bool regexp_search::take_text(const unsigned char* wanted, int count)
{
    const unsigned char* translate = pattern->translate;
    for (int i = 0; i < count; ++i, ++at.offset)
        if ((at.offset == at.limit && !at.enter_next_run()) ||
            translate[at.bytes[at.offset]] != wanted[i])
            return false;
    return true;
}

bool regexp_search::take_group(match_span group)
{
    auto compared_at = [this](int place) {
        unsigned char byte = at.byte_at(place);
        if (byte < pattern->byte_end())
            return character{1, pattern->translate[byte]};
        auto [bytes, code] = character_at(place);
        return character{bytes, pattern->ignores_case ? with_case(code, false) : code};
    };
    if (group.end < 0 || group.end - group.start > stop - at.offset)
        return false;
    while (group.start < group.end) {
        auto [bytes, code] = compared_at(group.start);
        if (compared_at(at.offset).code != code)
            return false;
        group.start += bytes;
        at.move_to(at.offset + bytes);
    }
    return true;
}

// The end of the run of characters from START that INSTRUCTION matches.
int regexp_search::end_of_run(int start, const unsigned char* instruction)
{
    at.move_to(start);
    with_test(instruction, pattern->translate, text.syntax_table, [&](auto test) {
        const int byte_end = pattern->byte_end();
        do
            at.skip_while([=](unsigned char byte) { return byte < byte_end && test(byte); });
        while (at.offset < at.limit && at.bytes[at.offset] >= byte_end && take_letter(test));
    });
    return at.offset;
}

bool regexp_search::holds(int condition) const
{
    const int offset = at.offset, end = text.size();
    auto is_word = [&](int place) {
        if (place < 0 || place >= end)
            return false;
        unsigned char byte = at.byte_at(place);
        syntax_entry entry =
            byte < pattern->byte_end()
                ? syntax_of(text.syntax_table, byte)
                : syntax_of(text.syntax_table, character_at(character_start(place)).code);
        return entry.kind() == syntax_class::word;
    };
    bool is_boundary = offset == 0 || offset == end || is_word(offset - 1) != is_word(offset);
    switch (condition) {
    case rx_line_start:
        return offset == 0 || at.byte_at(offset - 1) == '\n';
    case rx_line_end:
        return offset == end || at.byte_at(offset) == '\n';
    case rx_text_start:
        return offset == 0;
    case rx_text_end:
        return offset == end;
    case rx_word_start:
        return is_word(offset) && !is_word(offset - 1);
    case rx_word_end:
        return is_word(offset - 1) && !is_word(offset);
    case rx_word_boundary:
        return is_boundary;
    case rx_not_word_boundary:
        return !is_boundary;
    default: // rx_at_point
        return offset == text.point;
    }
}

// ---- The stack

bool regexp_search::push(pending_alternative entry)
{
    if (top == capacity) {
        if (capacity >= most_alternatives)
            return false;
        capacity = std::min(2 * capacity, most_alternatives);
        larger_stack.resize(size_t(capacity));
        if (stack == first_stack)
            std::copy(first_stack, first_stack + top, larger_stack.begin());
        stack = larger_stack.data();
    }
    stack[top] = entry;
    if (entry.target >= 0)
        newest = top;
    ++top;
    return true;
}

// Call this before GROUP changes: it saves GROUP on the stack, so that go_back() can restore it. It does nothing if
// GROUP was already saved after the newest alternative, or if there is no alternative.
bool regexp_search::save_group(int group)
{
    int saved = saved_at[group];
    if (newest < 0 || (newest < saved && saved < top && stack[saved].target == ~group))
        return true;
    saved_at[group] = top;
    return push({~group, spans[group].start, spans[group].end, 0});
}

// Gives the groups the values that they had before a loop iteration. ITERATION is the index of its stack entry.
bool regexp_search::restore_groups(int iteration)
{
    for (int i = top - 1; i > iteration; --i) {
        pending_alternative entry = stack[i];
        if (entry.target >= 0)
            continue;
        if (!save_group(~entry.target))
            return false;
        spans[~entry.target] = {entry.low, entry.high};
    }
    return true;
}

// Continues with the newest pending alternative.
bool regexp_search::go_back()
{
    while (top > 0) {
        pending_alternative& entry = stack[top - 1];
        if (entry.target < 0) {
            spans[~entry.target] = {entry.low, entry.high};
            --top;
            continue;
        }
        bool usable = entry.low <= entry.high;
        place = entry.target;
        at.move_to(entry.high);
        if (entry.low < entry.high) {
            const unsigned char* next = pattern->program + place;
            while (*next == rx_group_end || *next == rx_group_byte)
                next += 2;
            if (*next == rx_literal)
                at.retreat_to(entry.low,
                              [translate = pattern->translate, next](unsigned char byte) {
                                  return translate[byte] == next[2];
                              });
            if (pattern->whole_letters)
                at.move_to(character_start(at.offset));
        }
        entry.high = at.offset - 1;
        if (entry.low > entry.high) {
            newest = entry.below;
            --top;
        }
        if (usable)
            return true;
    }
    return false;
}

// ---- The program

// At the end of a loop's body: starts the next iteration, or leaves the loop after an empty match.
bool regexp_search::end_iteration()
{
    int after_loop = place + jump_size, iteration = newest;
    while (stack[iteration].target != after_loop)
        iteration = stack[iteration].below;
    if (stack[iteration].low == at.offset) {
        stack[iteration].high = at.offset - 1;
        place = after_loop;
        // After "aa", an empty iteration of \(a*\)* must leave "aa" in the group.
        int first = iteration + 1;
        bool replaced_text =
            first < top && stack[first].target < 0 && stack[first].low < stack[first].high;
        return !replaced_text || restore_groups(iteration);
    }
    if (pattern->program[place] == rx_last_loop) {
        top = 0;
        newest = -1;
    }
    place = jump_target(pattern->program, place);
    return push({after_loop, at.offset, at.offset, newest});
}

void regexp_search::note_longest_match()
{
    if (longest_spans.empty() || at.offset > longest_spans[0].end)
        longest_spans.assign(spans, spans + groups().size());
}

int regexp_search::run_program(int start)
{
    at = text_cursor(text, stop);
    at.move_to(start);
    place = top = 0;
    newest = -1;
    std::fill_n(spans, groups().size(), match_span{-1, -1});
    std::fill_n(saved_at, groups().size(), -1);
    longest_spans.clear();
    const int byte_end = pattern->byte_end();

    for (unsigned failures = 0;;) {
        const unsigned char* instruction = pattern->program + place;
        bool matches = true, pushed = true;
        switch (*instruction) {
        case rx_succeed:
            spans[0] = {start, at.offset};
            if (pattern->first_match_only || at.offset == stop)
                return at.offset;
            note_longest_match();
            matches = false;
            break;
        case rx_literal:
            matches = take_text(instruction + 2, instruction[1]);
            place += 2 + instruction[1];
            break;
        case rx_any:
        case rx_set:
        case rx_not_set:
        case rx_word_char:
        case rx_not_word_char:
        case rx_syntax:
        case rx_not_syntax:
        case rx_either:
            if (at.offset == at.limit && !at.enter_next_run())
                matches = false;
            else
                matches =
                    with_test(instruction, pattern->translate, text.syntax_table, [&](auto test) {
                        return at.bytes[at.offset] < byte_end ? test(at.bytes[at.offset++])
                                                              : take_letter(test);
                    });
            place += instruction_size(instruction);
            break;
        case rx_repeat:
        case rx_repeat_all: {
            int lowest = instruction[1] ? character_end(at.offset) : at.offset;
            matches = end_of_run(at.offset, instruction + 2) >= lowest;
            place += instruction_size(instruction);
            if (*instruction == rx_repeat && at.offset > lowest)
                pushed = push({place, lowest, at.offset - 1, newest});
            break;
        }
        case rx_backref:
            matches = take_group(spans[instruction[1]]);
            place += 2;
            break;
        case rx_group_start:
            pushed = save_group(instruction[1]);
            spans[instruction[1]].start = at.offset;
            place += 2;
            break;
        case rx_group_end:
            pushed = save_group(instruction[1]);
            spans[instruction[1]].end = at.offset;
            place += 2;
            break;
        case rx_group_byte:
            pushed = save_group(instruction[1]);
            spans[instruction[1]] = {character_start(at.offset - 1), at.offset};
            place += 2;
            break;
        case rx_jump:
            place = jump_target(pattern->program, place);
            break;
        case rx_try:
        case rx_enter: {
            // The stack entry of rx_enter only tells end_iteration() where the loop's first iteration
            // starts. Its range of offsets is empty, so that go_back() skips it.
            int highest = *instruction == rx_try ? at.offset : at.offset - 1;
            pushed = push({jump_target(pattern->program, place), at.offset, highest, newest});
            place += jump_size;
            break;
        }
        case rx_loop:
        case rx_last_loop:
            pushed = end_iteration();
            break;
        default:
            matches = holds(*instruction);
            ++place;
        }
        if (!pushed)
            return match_overflow;
        if (matches)
            continue;
        if (++failures % failures_between_quit_checks == 0 && allow_quit && quit_check_is_due() &&
            !let_lisp_run())
            return text_moved;
        if (!go_back()) {
            std::copy(longest_spans.begin(), longest_spans.end(), spans);
            return longest_spans.empty() ? no_match : longest_spans[0].end;
        }
    }
}
