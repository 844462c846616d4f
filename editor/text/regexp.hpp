// Regular expressions: a pattern is compiled to a byte program, which a backtracking matcher runs
// over text where it lies.
#pragma once

#include "text/letters.hpp"
#include "text/syntax.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <span>
#include <vector>

struct compiled_pattern {
    unsigned char* program; // on the heap
    int32_t allocated;
    int32_t used;
    int32_t group_count;
    bool first_match_only; // else the longest match counts
    bool ignores_case;
    bool whole_letters; // those outside of ASCII are one character each; else text is bytes
    bool has_backrefs;

    // What a match begins with: bit N of FASTMAP[BYTE] is set when BYTE may be the Nth one, of as
    // many as every match has. SYNTAX_MAP adds bytes by their class.
    int32_t fastmap_length;
    unsigned char fastmap[256];
    unsigned char syntax_map[syntax_class_count];
    bool reads_syntax;

    unsigned char translate[256]; // both sides are compared through it

    // Of the bytes that are characters by themselves.
    int byte_end() const { return whole_letters ? 0x80 : 0x100; }
};

// Compiles REGEXP for what the pattern says of matches, case and letters. The result is null, or
// what is wrong with it.
const char* compile_regexp_pattern(std::span<const unsigned char> regexp,
                                   compiled_pattern* pattern);

void build_fastmap(compiled_pattern* pattern);
// The longest text that is in every match, if it is easily found: in a long text it pays to look
// first whether it occurs at all.
std::span<const unsigned char> required_text(const compiled_pattern& pattern);

// What a pattern is matched against: the accessible text of a buffer, a part of a string, or bytes.
// Offsets count from its start.
class searched_text {
    const unsigned char* bytes = nullptr;
    Lisp_Object string = nil;
    int offset = 0, length = -1; // of the string or the bytes

public:
    buffer* owner; // its syntax table and point count in any case
    text_run first, second;
    Lisp_Object syntax_table;
    int point;

    explicit searched_text(buffer* b);
    searched_text(Lisp_Object string, buffer* syntax_buffer, int offset = 0, int length = -1);
    searched_text(const unsigned char* bytes, int length, buffer* syntax_buffer);

    int size() const { return int(first.size() + second.size()); }
    text_runs between(int from, int to) const;
    // Runs the Lisp that is due, which may change or move the text.
    void let_lisp_run();

private:
    void fetch();
};

// A place in the text and the contiguous bytes around it. Nothing beyond offset STOP is taken.
class text_cursor {
    const unsigned char* runs[2]; // moved so that an offset in the whole text is an index
    int boundary, stop;

public:
    const unsigned char* bytes;
    int offset, limit;

    text_cursor(const searched_text& text, int stop);
    void move_to(int place)
    {
        offset = place;
        bytes = runs[place >= boundary];
        limit = place >= boundary ? stop : std::min(boundary, stop);
    }
    // Call it at the limit. False at the end.
    bool enter_next_run()
    {
        if (offset == stop)
            return false;
        move_to(offset);
        return true;
    }
    unsigned char byte_at(int place) const { return runs[place >= boundary][place]; }

    // Back to a byte that passes TEST, though not beyond LOWEST or the run of bytes.
    template <class Test> void retreat_to(int lowest, Test test)
    {
        if (offset == stop && offset > lowest)
            move_to(offset - 1);
        if (offset >= boundary)
            lowest = std::max(lowest, boundary);
        while (offset > lowest && !test(bytes[offset]))
            --offset;
    }

    template <class Test> void skip_while(Test test)
    {
        do {
            while (offset < limit && test(bytes[offset]))
                ++offset;
        } while (offset == limit && enter_next_run());
    }
};

struct match_span {
    int32_t start, end; // -1: the group took no part
};

constexpr int no_match = -1;
constexpr int match_overflow = -2; // there were too many ways left to try

// One search. Nothing beyond offset STOP is matched.
class regexp_search {
public:
    regexp_search(compiled_pattern* pattern, searched_text& text, int stop, bool allow_quit = true);

    // Where a match at START ends.
    int match_at(int start);
    // Where the first match begins, trying START and what lies from there to LAST.
    int find(int start, int last);
    // Of the match: all of it, then its groups.
    std::span<const match_span> groups() const { return {spans, size_t(pattern->group_count) + 1}; }

private:
    // A way left to try: to go on in the program at TARGET, with the text at any of the offsets
    // from HIGH down to LOW. Or, TARGET being negative, what group ~TARGET was when it changed.
    struct way_back {
        int32_t target, low, high;
        int32_t below; // the way left to try before this one
    };

    int run_program(int start);
    bool holds(int condition) const;
    character character_at(int offset) const;
    int character_start(int offset) const;
    int character_end(int offset) const;
    template <class Test> bool take_letter(Test test);
    bool take_text(const unsigned char* wanted, int count);
    bool take_group(match_span group);
    bool end_iteration();
    bool push(way_back entry);
    bool save_group(int group);
    bool restore_groups(int iteration);
    bool go_back();
    void note_longest_match();

    bool let_lisp_run();
    void prepare_first_bytes();
    int next_line(int from, int last) const;
    int next_start(int from, int last) const;
    int previous_start(int from, int last) const;
    int end_of_run(int start, const unsigned char* instruction);

    compiled_pattern* pattern;
    searched_text& text;
    int stop;
    bool allow_quit;

    const unsigned char* first_bytes; // as the pattern's fastmap
    unsigned char own_first_bytes[256];

    text_cursor at;
    int place; // in the program
    match_span spans[256];
    std::vector<match_span> longest_spans; // empty: no match yet

    way_back* stack = first_stack;
    int capacity = first_capacity, top;
    int newest;        // way to try; -1: there is none
    int saved_at[256]; // where the stack may hold the value of a group

    static constexpr int first_capacity = 64;
    way_back first_stack[first_capacity];
    std::vector<way_back> larger_stack;
    compiled_pattern kept_pattern;
    std::vector<unsigned char> kept_program;
};
