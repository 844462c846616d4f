// The byte programs for regular expressions. The compiler writes them; the search, the matcher and
// the analysis read them.
//
// If a pattern's whole_letters is set, instructions that match one byte match one character instead, and
// literals contain only ASCII.
#pragma once

#include "text/syntax.hpp"

// An operand in capitals is a single byte. Only an OFFSET has two, low byte first; it is relative to the next
// instruction.
enum regexp_operation : unsigned char {
    rx_succeed, // the end of every program

    // These match one byte of text; only rx_literal can match more. takes_one_byte() needs rx_any to be the first of
    // them, and rx_literal the last.
    rx_any,     // any byte except a newline
    rx_set,     // LENGTH, COUNT, a bitmap of LENGTH bytes, and COUNT ranges of letters
    rx_not_set, // the same operands
    rx_word_char,
    rx_not_word_char,
    rx_syntax,     // CLASS
    rx_not_syntax, // CLASS
    rx_either,     // LENGTH, then LENGTH bytes of instructions; one instruction must match
    rx_literal,    // COUNT, then COUNT bytes

    rx_backref,     // GROUP: match the text that the group matched
    rx_group_start, // GROUP
    rx_group_end,   // GROUP
    rx_group_byte,  // GROUP: the last matched character becomes the group's text

    // Conditions for the position in the text.
    rx_line_start,
    rx_line_end,
    rx_text_start,
    rx_text_end,
    rx_word_start,
    rx_word_end,
    rx_word_boundary,
    rx_not_word_boundary,
    rx_at_point,

    rx_jump,      // OFFSET
    rx_try,       // OFFSET: continue here; if that fails, at the target
    rx_enter,     // OFFSET to the loop's end: continue here; the body must match at least once
    rx_loop,      // OFFSET back to the loop's body: repeat it; if that fails, continue here
    rx_last_loop, // an rx_loop followed only by instructions that cannot fail

    // These repeat an instruction that matches one byte, as often as possible. The operands are the smallest
    // number of repetitions (0 or 1), and the instruction.
    rx_repeat,     // if the rest of the pattern then fails, try fewer repetitions
    rx_repeat_all, // never try fewer, since the rest would fail again
};

constexpr int jump_size = 3;
constexpr int range_size = 6; // the codes of its first and last character, 3 bytes each

inline bool takes_one_byte(const unsigned char* instruction)
{
    return rx_any <= *instruction && *instruction <= rx_literal &&
           (*instruction != rx_literal || instruction[1] == 1);
}

// Whether INSTRUCTION can match a letter outside ASCII, in a pattern with whole_letters.
inline bool may_take_letter(const unsigned char* instruction)
{
    return *instruction != rx_literal && (*instruction != rx_set || instruction[2] > 0);
}

inline int instruction_size(const unsigned char* instruction)
{
    switch (*instruction) {
    case rx_literal:
    case rx_either:
        return 2 + instruction[1];
    case rx_set:
    case rx_not_set:
        return 3 + instruction[1] + range_size * instruction[2];
    case rx_syntax:
    case rx_not_syntax:
    case rx_backref:
    case rx_group_start:
    case rx_group_end:
    case rx_group_byte:
        return 2;
    case rx_jump:
    case rx_try:
    case rx_enter:
    case rx_loop:
    case rx_last_loop:
        return jump_size;
    case rx_repeat:
    case rx_repeat_all:
        return 2 + instruction_size(instruction + 2);
    default:
        return 1;
    }
}

inline int jump_target(const unsigned char* program, int jump)
{
    return jump + jump_size + int16_t(program[jump + 1] | program[jump + 2] << 8);
}

inline bool marks_group(const unsigned char* instruction)
{
    return rx_group_start <= *instruction && *instruction <= rx_group_byte;
}

struct character_range {
    char32_t first, last;
    bool has(char32_t code) const { return first <= code && code <= last; }
};

inline character_range range_of_set(const unsigned char* instruction, int index)
{
    const unsigned char* at = instruction + 3 + instruction[1] + range_size * index;
    auto code = [](const unsigned char* bytes) {
        return char32_t(bytes[0] << 16 | bytes[1] << 8 | bytes[2]);
    };
    return {code(at), code(at + 3)};
}

// Whether INSTRUCTION matches C: a byte, or the code of a letter outside ASCII.
template <class Character>
bool takes(const unsigned char* instruction, const unsigned char* translate,
           Lisp_Object syntax_table, Character c);

// Calls USE with a function that returns whether INSTRUCTION matches a given character.
// SYNTAX_TABLE may be nil if INSTRUCTION does not test the syntax of characters.
template <class Use>
auto with_test(const unsigned char* instruction, const unsigned char* translate,
               Lisp_Object syntax_table, Use use)
{
    auto in_set = [=](auto c) {
        if constexpr (sizeof(c) == 1) {
            unsigned char byte = translate[c];
            return byte / 8 < instruction[1] && (instruction[3 + byte / 8] >> byte % 8 & 1);
        } else {
            int i = instruction[2] - 1;
            while (i >= 0 && !range_of_set(instruction, i).has(c))
                --i;
            return i >= 0;
        }
    };
    auto has_class = [=](auto c, int wanted) {
        return int(syntax_of(syntax_table, c).kind()) == wanted;
    };
    constexpr int word = int(syntax_class::word);
    switch (*instruction) {
    case rx_any:
        return use([](auto c) { return c != '\n'; });
    case rx_set:
        return use(in_set);
    case rx_not_set:
        return use([=](auto c) { return !in_set(c); });
    case rx_word_char:
        return use([=](auto c) { return has_class(c, word); });
    case rx_not_word_char:
        return use([=](auto c) { return !has_class(c, word); });
    case rx_syntax:
        return use([=](auto c) { return has_class(c, instruction[1]); });
    case rx_not_syntax:
        return use([=](auto c) { return !has_class(c, instruction[1]); });
    case rx_either:
        return use([=](auto c) {
            const unsigned char *one = instruction + 2, *end = one + instruction[1];
            while (one < end && !takes(one, translate, syntax_table, c))
                one += instruction_size(one);
            return one < end;
        });
    default: // rx_literal
        return use([=](auto c) { return sizeof(c) == 1 && translate[c] == instruction[2]; });
    }
}

template <class Character>
bool takes(const unsigned char* instruction, const unsigned char* translate,
           Lisp_Object syntax_table, Character c)
{
    return with_test(instruction, translate, syntax_table, [=](auto test) { return test(c); });
}
