// Compiling regular expressions.
//
// An operator such as * comes after the part of the pattern to which it applies. The code for that
// part exists already, so the compiler inserts instructions in front of it. Offsets inside the code
// are relative, so they stay valid.

#include "core/allocate.hpp"
#include "text/regexp.hpp"
#include "text/regexp_program.hpp"

#include <algorithm>
#include <bitset>

namespace {
constexpr size_t largest_program = 65536;
constexpr int last_group = 255; // what later groups match is not recorded

constexpr char too_big[] = "Regular expression too big";

struct open_group {
    int number;
    int start;
    int alternative, pending_jump; // the compiler's values, restored after the group
};

class regexp_compiler {
    const unsigned char *at, *end;
    const compiled_pattern& pattern; // for ignores_case, whole_letters and translate
    const unsigned char* translate = pattern.translate;
    std::vector<unsigned char> program;
    std::vector<open_group> open_groups;
    int alternative = 0;   // the start of the current alternative
    int pending_jump = -1; // the jump at the end of the previous alternative; -1: none
    int item = -1;         // the start of the code to which an operator applies
    int literal = -1;      // the last literal, if it can still be extended or split
    bool offset_overflow = false;

    int size() const { return int(program.size()); }
    void append(std::initializer_list<unsigned char> bytes)
    {
        program.insert(program.end(), bytes);
    }
    void insert(int place, std::initializer_list<unsigned char> bytes)
    {
        program.insert(program.begin() + place, bytes);
    }

    void set_jump(int jump, int target)
    {
        int offset = target - (jump + jump_size);
        offset_overflow |= offset != int16_t(offset);
        program[jump + 1] = offset & 0xff;
        program[jump + 2] = offset >> 8 & 0xff;
    }

    void add_item(std::initializer_list<unsigned char> bytes)
    {
        item = size();
        append(bytes);
    }

    void add_literal(unsigned char byte)
    {
        if (literal < 0 || literal + instruction_size(&program[literal]) != size() ||
            program[literal + 1] == 255) {
            literal = size();
            append({rx_literal, 0});
        }
        program.push_back(translate[byte]);
        ++program[literal + 1];
        item = literal;
    }

    // An operator after a literal applies only to its last byte.
    void split_literal()
    {
        int count = program[literal + 1];
        if (count == 1)
            return;
        --program[literal + 1];
        item = literal + 1 + count;
        insert(item, {rx_literal, 1});
    }

    // If the item is a group like \(a\|[bc]\), in which each alternative is an instruction that matches one byte,
    // returns these instructions.
    std::vector<unsigned char> one_byte_alternatives() const
    {
        int place = item, end = size() - 2;
        if (place >= end || program[place] != rx_group_start || program[end] != rx_group_end ||
            program[end + 1] != program[place + 1])
            return {};
        std::vector<unsigned char> alternatives;
        for (place += 2; place < end;) {
            bool is_last = program[place] != rx_try;
            const unsigned char* one = &program[place + (is_last ? 0 : jump_size)];
            if (!takes_one_byte(one))
                return {};
            alternatives.insert(alternatives.end(), one, one + instruction_size(one));
            place = int(one + instruction_size(one) - program.data());
            if (is_last)
                return place == end ? alternatives : std::vector<unsigned char>();
            if (program[place] != rx_jump)
                return {};
            place += jump_size;
        }
        return {};
    }

    // Replaces a group by a loop over its ALTERNATIVES. The loop does not record what the group matches. An instruction
    // after the loop does: it records the last byte.
    void repeat_group_of_bytes(const std::vector<unsigned char>& alternatives, bool allow_none)
    {
        unsigned char group = program[item + 1];
        program.resize(item);
        if (allow_none)
            append({rx_try, 0, 0});
        append({rx_repeat, 1});
        if (instruction_size(alternatives.data()) < int(alternatives.size()))
            append({rx_either, (unsigned char)alternatives.size()});
        program.insert(program.end(), alternatives.begin(), alternatives.end());
        append({rx_group_byte, group});
        if (allow_none)
            set_jump(item, size());
    }

    void repeat(bool allow_none, bool allow_many)
    {
        if (item == literal)
            split_literal();
        literal = -1;
        if (allow_many)
            if (std::vector<unsigned char> alternatives = one_byte_alternatives();
                !alternatives.empty() && alternatives.size() < 256) {
                repeat_group_of_bytes(alternatives, allow_none);
                return;
            }
        if (allow_many && item < size() && takes_one_byte(&program[item]) &&
            item + instruction_size(&program[item]) == size()) {
            insert(item, {rx_repeat, !allow_none});
            return;
        }
        insert(item, {allow_none ? rx_try : rx_enter, 0, 0});
        if (allow_many) {
            append({rx_loop, 0, 0});
            set_jump(size() - jump_size, item + jump_size);
        }
        set_jump(item, size());
    }

    // Several successive operators count as one.
    void compile_operator(unsigned char first)
    {
        bool allow_none = first != '+', allow_many = first != '?';
        for (; at < end && (*at == '*' || *at == '+' || *at == '?'); ++at) {
            allow_none |= *at != '+';
            allow_many |= *at != '?';
        }
        repeat(allow_none, allow_many);
    }

    // ---- Sets

    struct character_set {
        unsigned char map[32] = {};          // one bit for each byte value
        std::vector<character_range> others; // ranges outside ASCII, if pattern.whole_letters
    };

    char32_t take_character()
    {
        character c{1, *at};
        if (pattern.whole_letters)
            c = first_character({reinterpret_cast<const char*>(at), size_t(end - at)});
        at += c.bytes;
        return c.code;
    }

    // Adds the other case of the letters from FIRST to LAST, unless it is in that range.
    static void add_other_case(std::vector<character_range>& ranges, char32_t first, char32_t last)
    {
        constexpr char32_t last_with_case = 0x1e943;
        for (char32_t code = first; code <= std::min(last, last_with_case); ++code)
            for (bool upper : {false, true}) {
                char32_t other = with_case(code, upper);
                if ((first <= other && other <= last) || other == ranges.back().last)
                    continue;
                if (other == ranges.back().last + 1)
                    ranges.back().last = other;
                else
                    ranges.push_back({other, other});
            }
    }

    void add_range(character_set& set, char32_t first, char32_t last)
    {
        auto byte_end = char32_t(pattern.byte_end());
        for (char32_t code = first; code <= last && code < byte_end; ++code)
            set.map[translate[code] / 8] |= 1 << translate[code] % 8;
        if (last < byte_end || first > last)
            return;
        first = std::max(first, byte_end);
        set.others.push_back({first, last});
        if (pattern.ignores_case)
            add_other_case(set.others, first, last);
    }

    const char* add_set(regexp_operation operation, const character_set& set)
    {
        if (set.others.size() > 255)
            return too_big;
        int length = 32;
        while (length > 0 && set.map[length - 1] == 0)
            --length;
        add_item({operation, (unsigned char)length, (unsigned char)set.others.size()});
        program.insert(program.end(), set.map, set.map + length);
        for (auto [first, last] : set.others)
            for (char32_t code : {first, last})
                append(
                    {(unsigned char)(code >> 16), (unsigned char)(code >> 8), (unsigned char)code});
        return nullptr;
    }

    const char* compile_set()
    {
        bool complement = at < end && *at == '^';
        at += complement;
        character_set set;
        auto goes_on = [this] { return end - at >= 2 && *at == '-' && at[1] != ']'; };
        for (const unsigned char* first = at; at == end || *at != ']' || at == first;) {
            if (at == end)
                return "Unmatched [ or [^";
            char32_t from = take_character();
            do {
                char32_t to = from;
                if (goes_on()) {
                    ++at;
                    to = take_character();
                }
                add_range(set, from, to);
                from = to;
            } while (goes_on());
        }
        ++at;
        return add_set(complement ? rx_not_set : rx_set, set);
    }

    // Compiles an ordinary character, whose first byte was just read. A letter of several bytes becomes a set
    // with one member. So a * after it repeats the whole letter, and a search can ignore its case.
    const char* compile_character()
    {
        --at;
        if (!pattern.whole_letters || *at < 0x80) {
            add_literal(*at++);
            return nullptr;
        }
        character_set set;
        char32_t code = take_character();
        add_range(set, code, code);
        return add_set(rx_set, set);
    }

    void begin_alternative()
    {
        alternative = size();
        item = literal = -1;
    }

    void end_alternatives()
    {
        if (pending_jump >= 0)
            set_jump(pending_jump, size());
    }

    void compile_alternative()
    {
        insert(alternative, {rx_try, 0, 0});
        end_alternatives();
        pending_jump = size();
        append({rx_jump, 0, 0});
        set_jump(alternative, size());
        begin_alternative();
    }

    void open_group_here()
    {
        int number = ++group_count;
        open_groups.push_back({number, size(), alternative, pending_jump});
        if (number <= last_group)
            append({rx_group_start, (unsigned char)number});
        pending_jump = -1;
        begin_alternative();
    }

    const char* close_group()
    {
        if (open_groups.empty())
            return "Unmatched ) or \\)";
        end_alternatives();
        open_group group = open_groups.back();
        open_groups.pop_back();
        if (group.number <= last_group)
            append({rx_group_end, (unsigned char)group.number});
        alternative = group.alternative;
        pending_jump = group.pending_jump;
        item = group.start;
        literal = -1;
        return nullptr;
    }

    const char* compile_backref(unsigned char digit)
    {
        int number = digit - '0';
        if (number > group_count)
            return "Invalid back reference";
        if (std::any_of(open_groups.begin(), open_groups.end(),
                        [number](const open_group& group) { return group.number == number; })) {
            add_literal(digit);
            return nullptr;
        }
        has_backrefs = true;
        add_item({rx_backref, (unsigned char)number});
        return nullptr;
    }

    const char* compile_syntax_test(regexp_operation operation)
    {
        if (at == end)
            return "Premature end of regular expression";
        int kind = syntax_class_of_designator(translate[*at++]);
        if (kind < 0)
            return "Invalid syntax designator";
        add_item({operation, (unsigned char)kind});
        return nullptr;
    }

    const char* compile_escape()
    {
        if (at == end)
            return "Trailing backslash";
        unsigned char c = *at++;
        if ('1' <= c && c <= '9')
            return compile_backref(c);
        switch (c) {
        case '(':
            open_group_here();
            break;
        case ')':
            return close_group();
        case '|':
            compile_alternative();
            break;
        case 's':
            return compile_syntax_test(rx_syntax);
        case 'S':
            return compile_syntax_test(rx_not_syntax);
        case 'w':
            add_item({rx_word_char});
            break;
        case 'W':
            add_item({rx_not_word_char});
            break;
        case '<':
            append({rx_word_start});
            break;
        case '>':
            append({rx_word_end});
            break;
        case 'b':
            append({rx_word_boundary});
            break;
        case 'B':
            append({rx_not_word_boundary});
            break;
        case '`':
            append({rx_text_start});
            break;
        case '\'':
            append({rx_text_end});
            break;
        case '=':
            append({rx_at_point});
            break;
        default:
            return compile_character();
        }
        return nullptr;
    }

    bool alternative_ends_here() const
    {
        return at == end || (end - at >= 2 && at[0] == '\\' && (at[1] == ')' || at[1] == '|'));
    }

    const char* compile_next()
    {
        unsigned char c = *at++;
        switch (c) {
        case '\\':
            return compile_escape();
        case '[':
            return compile_set();
        case '.':
            add_item({rx_any});
            return nullptr;
        case '^':
            if (size() == alternative) {
                append({rx_line_start});
                return nullptr;
            }
            break;
        case '$':
            if (alternative_ends_here()) {
                append({rx_line_end});
                return nullptr;
            }
            break;
        case '*':
        case '+':
        case '?':
            if (item >= 0) {
                compile_operator(c);
                return nullptr;
            }
        }
        return compile_character();
    }

    // ---- Avoiding useless attempts of the matcher

    // Returns the bytes that INSTRUCTION may match.
    std::bitset<256> bytes_taken(const unsigned char* instruction) const
    {
        std::bitset<256> bytes;
        if (rx_word_char <= *instruction && *instruction <= rx_either)
            return bytes.set(); // any byte: the syntax table is not known yet
        with_test(instruction, translate, nil, [&](auto takes) {
            for (int byte = 0; byte < 256; ++byte)
                bytes[byte] = takes((unsigned char)byte);
        });
        if (pattern.whole_letters && may_take_letter(instruction))
            bytes |= ~std::bitset<256>() << 128;
        return bytes;
    }

    int skip_group_marks(int place) const
    {
        while (marks_group(&program[place]))
            place += instruction_size(&program[place]);
        return place;
    }

    // Whether it is enough to try the longest repetition of REPEATED before the instruction NEXT: either NEXT always
    // succeeds, or it cannot match after a shorter repetition.
    bool ends_repetition(const unsigned char* next, const unsigned char* repeated) const
    {
        if (*next == rx_succeed)
            return true;
        if (*next == rx_line_end)
            return !bytes_taken(repeated)['\n'];
        if (*next == rx_repeat && next[1] == 1)
            next += 2;
        return rx_any <= *next && *next <= rx_literal &&
               (bytes_taken(next) & bytes_taken(repeated)).none();
    }

    void settle_loops(bool first_match_only)
    {
        for (int place = 0; program[place] != rx_succeed;
             place += instruction_size(&program[place])) {
            unsigned char& operation = program[place];
            int next = skip_group_marks(place + instruction_size(&operation));
            if (operation == rx_repeat && ends_repetition(&program[next], &operation + 2))
                operation = rx_repeat_all;
            else if (operation == rx_loop && first_match_only && program[next] == rx_succeed)
                operation = rx_last_loop;
        }
    }

public:
    int group_count = 0;
    bool has_backrefs = false;

    regexp_compiler(std::span<const unsigned char> regexp, const compiled_pattern& pattern)
        : at(regexp.data()), end(at + regexp.size()), pattern(pattern)
    {
    }

    const char* compile(bool first_match_only)
    {
        while (at < end) {
            if (const char* problem = compile_next())
                return problem;
            if (program.size() >= largest_program)
                return too_big;
        }
        if (!open_groups.empty())
            return "Unmatched ( or \\(";
        end_alternatives();
        if (offset_overflow)
            return too_big;
        append({rx_succeed});
        settle_loops(first_match_only);
        return nullptr;
    }

    std::span<const unsigned char> result() const { return program; }
};
} // namespace

const char* compile_regexp_pattern(std::span<const unsigned char> regexp, compiled_pattern* pattern)
{
    regexp_compiler compiler(regexp, *pattern);
    if (const char* problem = compiler.compile(pattern->first_match_only))
        return problem;
    std::span<const unsigned char> program = compiler.result();
    if (pattern->allocated < int(program.size())) {
        pattern->program =
            static_cast<unsigned char*>(checked_realloc(pattern->program, program.size()));
        pattern->allocated = int(program.size());
    }
    std::copy(program.begin(), program.end(), pattern->program);
    pattern->used = int(program.size());
    pattern->group_count = std::min(compiler.group_count, last_group);
    pattern->has_backrefs = compiler.has_backrefs;
    build_fastmap(pattern);
    return nullptr;
}
