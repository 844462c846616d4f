// Regular expressions. A pattern is compiled to a byte program, which a backtracking matcher runs directly on
// the text.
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
    bool first_match_only; // false: the longest match
    bool ignores_case;
    bool whole_letters; // each letter outside ASCII is one character; false: each byte is one
    bool has_backrefs;

    // These fields show where a match may start. Bit N of FASTMAP[BYTE] is set if BYTE can be byte number N of a
    // match, for N from 0 to FASTMAP_LENGTH - 1. No match is shorter than FASTMAP_LENGTH. SYNTAX_MAP has such bits
    // for syntax classes: a byte fits if its own bit or that of its class is set.
    int32_t fastmap_length;
    unsigned char fastmap[256];
    unsigned char syntax_map[syntax_class_count];
    bool reads_syntax;

    unsigned char translate[256]; // applied to the pattern and the text

    // Bytes below this value are characters of their own.
    int byte_end() const { return whole_letters ? 0x80 : 0x100; }
};

// Compiles REGEXP into PATTERN, where the caller has set first_match_only, ignores_case, whole_letters and
// translate. Returns null or an error message.
const char* compile_regexp_pattern(std::span<const unsigned char> regexp,
                                   compiled_pattern* pattern);

void build_fastmap(compiled_pattern* pattern);
// The longest text that every match contains, if it is easy to determine. Before a long search, it is worth
// checking whether this text occurs at all.
std::span<const unsigned char> required_text(const compiled_pattern& pattern);

// The text to match: the accessible text of a buffer, a part of a string, or bytes. The positions of matches, and
// POINT, are counted from the start of this text, not of the whole buffer or string.
class searched_text {
    const unsigned char* bytes = nullptr;
    Lisp_Object string = nil;
    int offset = 0, length = -1; // the part of the string or bytes to match; -1: up to the end

public:
    buffer* owner; // gives the syntax table and point, even if the text is a string
    text_run first, second;
    Lisp_Object syntax_table;
    int point;

    explicit searched_text(buffer* b);
    searched_text(Lisp_Object string, buffer* syntax_buffer, int offset = 0, int length = -1);
    searched_text(const unsigned char* bytes, int length, buffer* syntax_buffer);

    int size() const { return int(first.size() + second.size()); }
    text_runs between(int from, int to) const;
    // Runs pending Lisp code, which may change or move the text.
    void let_lisp_run();

private:
    void fetch();
};

// A position in the text: bytes[offset] is the byte there. LIMIT is where the contiguous bytes end, or STOP if that
// comes first.
class text_cursor {
    const unsigned char* runs[2]; // both are indexed by offsets in the whole text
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
    // To be called when OFFSET has reached LIMIT. Returns false at the end of the text.
    bool enter_next_run()
    {
        if (offset == stop)
            return false;
        move_to(offset);
        return true;
    }
    unsigned char byte_at(int place) const { return runs[place >= boundary][place]; }

    // Moves back to a byte that satisfies TEST, but not before LOWEST or the start of the run.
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
    int32_t start, end; // -1: the group took no part in the match
};

constexpr int no_match = -1;
constexpr int match_overflow = -2; // too many alternatives were pending

// One search. No match extends beyond STOP.
class regexp_search {
public:
    regexp_search(compiled_pattern* pattern, searched_text& text, int stop, bool allow_quit = true);

    // The end of a match that starts at START.
    int match_at(int start);
    // The start of the first match, trying each offset from START to LAST.
    int find(int start, int last);
    // The whole match, followed by its groups.
    std::span<const match_span> groups() const { return {spans, size_t(pattern->group_count) + 1}; }

private:
    // An entry of the stack: what to do after a failure. If TARGET is not negative, continue at that place in the
    // program, and try the offsets in the text from HIGH down to LOW. Otherwise TARGET is ~GROUP: restore the group's
    // old start, LOW, and its old end, HIGH.
    struct pending_alternative {
        int32_t target;
        int32_t low, high;
        int32_t below; // the alternative to try after this one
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
    bool push(pending_alternative entry);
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

    const unsigned char* first_bytes; // the same format as the pattern's fastmap
    unsigned char own_first_bytes[256];

    text_cursor at;
    int place; // in the program
    match_span spans[256];
    std::vector<match_span> longest_spans; // empty: no match yet

    pending_alternative* stack = first_stack;
    int capacity = first_capacity, top;
    int newest;        // the next alternative to try; -1: none
    int saved_at[256]; // where in the stack each group was last saved

    static constexpr int first_capacity = 64;
    pending_alternative first_stack[first_capacity];
    std::vector<pending_alternative> larger_stack;
    compiled_pattern kept_pattern;
    std::vector<unsigned char> kept_program;
};
