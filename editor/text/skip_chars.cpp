// Moving over characters of a set.

#include "core/errors.hpp"
#include "core/quit.hpp"
#include "text/marker.hpp"
#include "text/scan_runs.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax.hpp"

#include <algorithm>
#include <bitset>

using byte_set = std::bitset<256>;

static std::span<const unsigned char> text_of(Lisp_Object string)
{
    const lisp_string& s = as_string(string);
    return {reinterpret_cast<const unsigned char*>(s.data), size_t(s.size)};
}

static byte_set characters_in(std::span<const unsigned char> text)
{
    byte_set set;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\\' && ++i == text.size())
            break;
        int first = text[i], last = first;
        if (i + 1 < text.size() && text[i + 1] == '-') {
            i += 2;
            if (i == text.size())
                break;
            last = text[i];
        }
        for (int byte = first; byte <= last; ++byte)
            set.set(size_t(byte));
    }
    return set;
}

static byte_set characters_with_syntax(std::span<const unsigned char> designators,
                                       Lisp_Object table)
{
    std::bitset<sizeof syntax_designators> classes;
    for (unsigned char designator : designators) {
        int kind = syntax_class_of_designator(designator);
        if (kind < 0)
            signal_error_with_object("Invalid syntax designator", box_char(designator));
        classes.set(size_t(kind));
    }
    byte_set set;
    for (int byte = 0; byte < 256; ++byte)
        set[size_t(byte)] = classes[size_t(syntax_of(table, (unsigned char)byte).kind())];
    return set;
}

static int limit_argument(const buffer* b, Lisp_Object limit, bool forward)
{
    if (limit == nil)
        return forward ? b->zv_char : b->begv_char;
    return std::clamp(integer_or_position(limit), b->begv_char, b->zv_char);
}

static Lisp_Object skip(Lisp_Object string, Lisp_Object limit, Lisp_Object buffer, bool forward,
                        bool by_syntax)
{
    check_string(string);
    ::buffer* b = buffer_from_arg(buffer, true);
    int bound = limit_argument(b, limit, forward), point = b->point_char;
    std::span<const unsigned char> text = text_of(string);
    bool complement = !text.empty() && text[0] == '^';
    text = text.subspan(complement);
    byte_set set = by_syntax ? characters_with_syntax(text, b->syntax_table) : characters_in(text);
    if (complement)
        set.flip();
    auto ends = [&](unsigned char byte) { return !set[byte]; };
    int position = point;
    if (forward && point < bound)
        position = first_with(b, point, bound, ends);
    else if (!forward && point > bound)
        position = after_last_with(b, bound, point, ends);
    move_buffer_point(b, position);
    quit_check();
    return box_int(position - point);
}

// (skip-chars-forward STRING &optional LIM BUFFER)
// Move point forward over the characters in STRING, but not beyond LIM.
// Return the distance moved. STRING is like the inside of a `[...]' in a regular
// expression, but `]' is never special, and \ makes the next character ordinary.
// For example, "a-zA-Z" skips letters, and "^a-zA-Z" skips to the next letter.
static Lisp_Object skip_chars_forward(Lisp_Object string, Lisp_Object limit, Lisp_Object buffer)
{
    return skip(string, limit, buffer, true, false);
}

// (skip-chars-backward STRING &optional LIM BUFFER)
// Move point backward over the characters in STRING, but not beyond LIM.
// Return the distance moved, which is not positive. See `skip-chars-forward'.
static Lisp_Object skip_chars_backward(Lisp_Object string, Lisp_Object limit, Lisp_Object buffer)
{
    return skip(string, limit, buffer, false, false);
}

// (skip-syntax-forward SYNTAX &optional LIM BUFFER)
// Move point forward over characters with the syntax classes in the string SYNTAX, but not beyond LIM.
// Return the distance moved. Each class is given by its character (see
// `char-syntax'); if SYNTAX starts with ^, skip all other classes.
static Lisp_Object skip_syntax_forward(Lisp_Object syntax, Lisp_Object limit, Lisp_Object buffer)
{
    return skip(syntax, limit, buffer, true, true);
}

// (skip-syntax-backward SYNTAX &optional LIM BUFFER)
// Move point backward over characters with the syntax classes in the string SYNTAX, but not beyond LIM.
// Return the distance moved, which is not positive. See
// `skip-syntax-forward'.
static Lisp_Object skip_syntax_backward(Lisp_Object syntax, Lisp_Object limit, Lisp_Object buffer)
{
    return skip(syntax, limit, buffer, false, true);
}

constinit primitive skip_primitives[] = {
    {"skip-chars-forward", skip_chars_forward, required(1)},
    {"skip-chars-backward", skip_chars_backward, required(1)},
    {"skip-syntax-forward", skip_syntax_forward, required(1)},
    {"skip-syntax-backward", skip_syntax_backward, required(1)},
};

void define_skip_primitives()
{
    define_primitives(skip_primitives);
}
