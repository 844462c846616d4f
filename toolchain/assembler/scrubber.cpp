// The scrubber is a state machine that can stop when the output is full and continue at the next
// call. It keeps white space only at the start of a line, after the operation, and between two
// words of the operands.
#include "scrubber.hpp"

#include "source_file.hpp"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>
#include <utility>

enum byte_class : unsigned char {
    other_byte,
    symbol_byte,
    white_byte,
    newline_byte,
    separator_byte,
    comment_byte,
    colon_byte,
    string_quote,
    character_quote,
};

static std::array<byte_class, 256> lex;

enum scrub_state {
    line_start,
    after_white,      // after leading white space or a label's colon
    operation,        // in an instruction, a directive or a label
    between_operands, // in the operands, between words
    in_string,
    in_escape,    // after a backslash in a string
    operand_word, // in a word of the operands
    after_word,   // after such a word and white space; the white space is not written yet
};

static app_save now;

void do_scrub_begin()
{
    auto classify = [](const char* bytes, byte_class c) {
        for (; *bytes; ++bytes)
            lex[static_cast<unsigned char>(*bytes)] = c;
    };
    lex.fill(other_byte);
    classify("$._ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", symbol_byte);
    classify(" \t", white_byte);
    classify("\n", newline_byte);
    classify(";", separator_byte);
    classify(":", colon_byte);
    classify("\"", string_quote);
    classify("'", character_quote);
    classify("#/", comment_byte);
}

app_save app_push()
{
    return std::exchange(now, {});
}

void app_pop(app_save&& saved)
{
    now = std::move(saved);
}

static byte_class class_of(int byte)
{
    return lex[size_t(byte)];
}

// The raw text, read block by block.
struct raw_input {
    scrub_source get;
    const char* from;
    const char* end;
    std::string kept; // text left over from the last call or block

    explicit raw_input(scrub_source source) : get(source), kept(std::move(now.saved_input))
    {
        now.saved_input.clear();
        from = kept.data();
        end = from + kept.size();
    }
    ~raw_input() { now.saved_input.assign(from, end); }

    static constexpr int at_end = -1;

    int peek()
    {
        if (from == end) {
            size_t size = get(&from);
            end = from + size;
            if (size == 0)
                return at_end;
        }
        return static_cast<unsigned char>(*from);
    }
    int next()
    {
        int byte = peek();
        from += byte != at_end;
        return byte;
    }
    // The byte after the next one, which may be in the next block.
    int peek_second()
    {
        if (end - from == 1) {
            std::string joined(1, *from);
            size_t size = get(&from);
            kept = joined.append(from, size);
            from = kept.data();
            end = from + kept.size();
        }
        return end - from > 1 ? static_cast<unsigned char>(from[1]) : at_end;
    }
    long lines_left() const { return std::count(from, end, '\n'); }
};

// Returns the comment up to the end of its line, and moves INPUT there.
static std::string take_comment(raw_input& input)
{
    std::string comment;
    while (input.peek() != raw_input::at_end && *input.from != '\n') {
        const void* newline = memchr(input.from, '\n', size_t(input.end - input.from));
        const char* stop = newline ? static_cast<const char*>(newline) : input.end;
        comment.append(input.from, stop);
        input.from = stop;
    }
    return comment;
}

// Whether COMMENT has a statement after a `*/`. That statement is ignored, because a comment always
// goes on to the end of its line.
static bool hides_statement(std::string_view comment)
{
    while (comment.starts_with("/*")) {
        size_t end = comment.find("*/", 2);
        size_t rest = end == comment.npos ? end : comment.find_first_not_of(" \t\r;", end + 2);
        if (rest == comment.npos)
            return false;
        comment.remove_prefix(rest);
    }
    return !comment.starts_with('#') && !comment.starts_with('/');
}

// Whether the '/' at the start of COMMENT was probably meant as a division, as in SIZE/4 and
// SIZE / 4, or as a separator, as in rep/movsb. BEFORE is the byte directly before the '/', or 0
// after a blank.
static bool looks_like_operator(char before, std::string_view comment)
{
    bool in_operands = now.state == operand_word || now.state == between_operands;
    char after = comment.size() > 1 ? comment[1] : ' ';
    if (isalnum(before) || before == ')')
        if (isalpha(after) || (in_operands && (isdigit(after) || after == '(')))
            return true;
    size_t start = comment.find_first_not_of(" \t", 1);
    if (!in_operands || start == comment.npos || !isdigit(comment[start]))
        return false;
    size_t end = comment.find_last_not_of(" \t\r") + 1;
    return std::all_of(comment.begin() + start, comment.begin() + end, isalnum);
}

// Warns about a comment that contains what was probably meant as code.
static void check_comment(char before, std::string_view comment, const raw_input& input)
{
    if (comment.starts_with("/*")) {
        if (hides_statement(comment))
            warn_in_source(input.lines_left(), "comments end with their line, not at `*/'");
    } else if (comment.starts_with('/') && looks_like_operator(before, comment)) {
        warn_in_source(input.lines_left(), "`/' begins a comment here; koda has no division");
    }
}

int escaped_control(int letter)
{
    constexpr std::string_view letters = "bfnrtv", controls = "\b\f\n\r\t\v";
    size_t n = letters.find(char(letter));
    return n == letters.npos ? -1 : controls[n];
}

static int escaped_character(raw_input& input)
{
    int byte = input.next();
    if (byte == raw_input::at_end) {
        warn_at_end_of_file("in escape character");
        return '\\';
    }
    if (int control = escaped_control(byte); control >= 0)
        return control;
    auto is_octal = [](int c) { return c >= '0' && c <= '7'; };
    if (!is_octal(byte)) {
        if (isalnum(byte))
            warn_in_source(input.lines_left(), "unknown escape in a character");
        return byte;
    }
    int value = byte - '0';
    for (int more = 0; more < 2 && is_octal(input.peek()); ++more)
        value = value * 8 + input.next() - '0';
    return value & 0xff;
}

// Replaces a character constant by the character's number. The closing quote is optional.
static char* scrub_character(raw_input& input, char* to)
{
    int byte = input.next();
    if (byte == raw_input::at_end) {
        warn_at_end_of_file("after a one-character quote; \\0 inserted");
        byte = 0;
    }
    if (byte == '\\')
        byte = escaped_character(input);
    if (input.peek() == '\'')
        ++input.from;
    return to + sprintf(to, "%d", byte);
}

// Copies the rest of a string and its closing quote, as far as there is room.
static char* scrub_string(raw_input& input, char* to, char* to_end)
{
    while (to < to_end) {
        int byte = input.peek();
        if (byte == raw_input::at_end) {
            // An error, not a warning: without its closing quote, the string contains the rest of
            // the program.
            fail_at_end_of_file("in string: inserted '\"'");
            now.state = now.old_state;
            *to++ = '"';
            return to;
        }
        if (now.state == in_escape) {
            ++input.from;
            now.state = in_string;
            if (byte == '\n') {
                // The string continues on the next line. Write \n into it, and write the newline
                // itself after the string's last line, so that line numbers stay correct.
                byte = 'n';
                ++now.add_newlines;
            }
            *to++ = char(byte);
            continue;
        }
        auto length = size_t(std::min(input.end - input.from, to_end - to));
        const char* stop = input.from;
        const char* limit = input.from + length;
        while (stop < limit && *stop != '"' && *stop != '\\')
            ++stop;
        to = std::copy(input.from, stop, to);
        input.from = stop;
        if (stop == limit)
            continue;
        *to++ = *input.from++;
        if (*stop == '"') {
            now.state = now.old_state;
            return to;
        }
        now.state = in_escape;
    }
    return to;
}

// Skips white space. Whether a blank is written depends on the state and the next byte.
static char* scrub_white(raw_input& input, char* to)
{
    int next;
    while ((next = input.peek()) != raw_input::at_end && class_of(next) == white_byte)
        ++input.from;
    byte_class next_class = next == raw_input::at_end ? newline_byte : class_of(next);
    if (next == raw_input::at_end && now.state == line_start)
        return to; // blanks at the end of the file are not a line
    if (now.state == line_start) {
        *to++ = ' ';
        now.state = after_white;
    } else if (next_class == comment_byte || next_class == separator_byte) {
        // the white space is dropped
    } else if (now.state == operation) {
        if (next_class != colon_byte) {
            *to++ = ' ';
            now.state = between_operands;
        }
    } else if (now.state == operand_word) {
        now.state = after_word;
    }
    return to;
}

// Macro parameters (\name) and registers (%name) are words too; any other % is an operator.
static bool begins_word(raw_input& input)
{
    int byte = input.peek();
    if (byte != '%')
        return byte == '\\' || class_of(byte) == symbol_byte;
    int next = input.peek_second();
    return next == '\\' || isalpha(next);
}

// Copies a run of bytes that belong to words or operators.
static char* scrub_run(raw_input& input, char* to, char* to_end)
{
    if (now.state == after_word) {
        now.state = between_operands;
        if (begins_word(input))
            *to++ = ' ';
    }
    const char* limit = input.from + std::min(input.end - input.from, to_end - to);
    const char* stop = input.from;
    while (stop < limit && lex[static_cast<unsigned char>(*stop)] <= symbol_byte)
        ++stop;
    bool ends_word = lex[static_cast<unsigned char>(stop[-1])] == symbol_byte || stop[-1] == ')';
    to = std::copy(input.from, stop, to);
    input.from = stop;
    if (now.state == line_start || now.state == after_white)
        now.state = operation;
    else if (now.state == between_operands || now.state == operand_word)
        now.state = ends_word ? operand_word : between_operands;
    return to;
}

size_t do_scrub_chars(scrub_source get, char* to, size_t size)
{
    raw_input input(get);
    char* start = to;
    // Functions without a `to_end` argument write at most this many bytes.
    constexpr int most_at_once = 8;
    const char* run_end = nullptr;
    char* to_end = to + size;
    while (to_end - to >= most_at_once) {
        if (now.state == in_string || now.state == in_escape) {
            to = scrub_string(input, to, to_end);
            continue;
        }
        int byte = input.peek();
        if (byte == raw_input::at_end) {
            if (now.state != line_start) {
                warn_at_end_of_file("not at end of a line; newline inserted");
                *to++ = '\n';
                now.state = line_start;
            }
            break;
        }
        switch (class_of(byte)) {
        case other_byte:
        case symbol_byte:
            to = scrub_run(input, to, to_end);
            run_end = input.from;
            break;
        case white_byte:
            to = scrub_white(input, to);
            break;
        case newline_byte:
            if (now.add_newlines > 0)
                --now.add_newlines; // write an additional newline, and keep the one in the input
            else
                ++input.from;
            *to++ = '\n';
            now.state = line_start;
            break;
        case separator_byte:
            ++input.from;
            *to++ = ';';
            now.state = line_start;
            break;
        case comment_byte: {
            char before = input.from == run_end ? to[-1] : '\0';
            check_comment(before, take_comment(input), input);
            if (input.peek() == raw_input::at_end) {
                warn_at_end_of_file("in comment; newline inserted");
                *to++ = '\n';
                now.state = line_start;
            }
            break;
        }
        case colon_byte:
            ++input.from;
            *to++ = ':';
            if (now.state == operand_word || now.state == after_word)
                now.state = between_operands;
            else if (now.state != between_operands)
                now.state = after_white;
            break;
        case string_quote:
        case character_quote:
            if (now.state == after_word) {
                *to++ = ' ';
                now.state = between_operands;
            }
            ++input.from;
            if (now.state == operand_word)
                now.state = between_operands;
            if (byte == '\'') {
                to = scrub_character(input, to);
            } else {
                *to++ = '"';
                now.old_state = now.state;
                now.state = in_string;
            }
            break;
        }
    }
    return size_t(to - start);
}
