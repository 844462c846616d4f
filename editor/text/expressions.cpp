// Finding the ends of balanced expressions.

#include "core/errors.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax_scanner.hpp"

static bool parse_sexp_ignore_comments;

namespace {

enum class progress { going_on, complete, unbalanced, premature_end };

class expression_scanner {
    syntax_scanner text;
    int at, depth;
    const int minimum_depth;
    const bool whole_expressions; // words and strings count, not only lists
    bool in_math = false;

    progress enter() { return ++depth == 0 ? progress::complete : progress::going_on; }
    progress leave()
    {
        --depth;
        return depth == 0              ? progress::complete
               : depth < minimum_depth ? progress::premature_end
                                       : progress::going_on;
    }
    progress atom() const
    {
        return depth == 0 && whole_expressions ? progress::complete : progress::going_on;
    }

    static bool continues_symbol(syntax_entry e)
    {
        return e.is_word() || e.kind() == syntax_class::symbol || e.kind() == syntax_class::prefix;
    }
    static bool is_symbol(syntax_entry e)
    {
        return e.is_word() || e.kind() == syntax_class::symbol;
    }

    // The same character starts and ends math text.
    progress math_delimiter()
    {
        if (!whole_expressions)
            return progress::going_on;
        in_math = !in_math;
        return in_math ? enter() : leave();
    }

    // ---- Forward: `at' is the position of the next character

    progress symbol_forward()
    {
        if (atom() != progress::complete)
            return progress::going_on;
        for (; at < text.end(); ++at) {
            syntax_entry e = text.entry(at);
            if (e.is_quote()) {
                if (++at == text.end())
                    return progress::unbalanced;
            } else if (!continues_symbol(e)) {
                break;
            }
        }
        return progress::complete;
    }

    progress string_forward(int terminator)
    {
        for (; at < text.end() && text.byte(at) != terminator; ++at) {
            if (text.entry(at).ends_string())
                return atom();
            if (text.entry(at).is_quote())
                ++at;
        }
        if (at >= text.end())
            return progress::unbalanced;
        ++at;
        return atom();
    }

    progress comment_forward(comment_delimiter starter)
    {
        int end = text.comment_end(at + starter.length, text.end(), starter.mask);
        if (end < 0 && depth != 0)
            return progress::unbalanced;
        at = end < 0 ? text.end() : end;
        return end < 0 ? progress::complete : progress::going_on;
    }

    progress step_forward()
    {
        if (parse_sexp_ignore_comments)
            if (comment_delimiter starter = text.starter_at(at, text.end()); starter.length)
                return comment_forward(starter);
        unsigned char c = text.byte(at);
        syntax_entry e = text.entry(at++);
        if (e.is_prefix())
            return progress::going_on;
        switch (e.kind()) {
        case syntax_class::escape:
        case syntax_class::character_quote:
            if (at == text.end())
                return progress::unbalanced;
            ++at;
            return symbol_forward();
        case syntax_class::word:
        case syntax_class::symbol:
        case syntax_class::extended_word:
            return symbol_forward();
        case syntax_class::math:
            if (whole_expressions && at < text.end() && text.byte(at) == c)
                ++at;
            return math_delimiter();
        case syntax_class::open:
            return enter();
        case syntax_class::close:
            return leave();
        case syntax_class::string:
            return string_forward(e.match() ? e.match() : c);
        default:
            return progress::going_on;
        }
    }

    // ---- Backward: the next character is the one before `at'

    progress symbol_backward()
    {
        if (atom() != progress::complete)
            return progress::going_on;
        while (at > text.begin()) {
            bool quoted = text.is_quoted(at - 1);
            if (!quoted && !continues_symbol(text.entry(at - 1)))
                break;
            at -= quoted ? 2 : 1;
        }
        return progress::complete;
    }

    progress string_backward(int terminator)
    {
        int quote = at;
        while (at > text.begin() && (text.byte(at - 1) != terminator || text.is_quoted(at - 1))) {
            if (text.entry(at - 1).ends_string() && !text.is_quoted(at - 1)) {
                at = quote; // the quote starts an unfinished string
                return atom();
            }
            --at;
        }
        if (at == text.begin())
            return progress::unbalanced;
        --at;
        return atom();
    }

    progress step_backward()
    {
        if (text.is_quoted(at - 1)) {
            at -= 2;
            return symbol_backward();
        }
        if (parse_sexp_ignore_comments)
            if (comment_delimiter ender = text.ender_at(at - 1, text.begin()); ender.length) {
                at = text.comment_start(at - ender.length, text.begin(), ender.mask);
                return progress::going_on;
            }
        unsigned char c = text.byte(--at);
        syntax_entry e = text.entry(at);
        if (e.is_prefix())
            return progress::going_on;
        if (is_symbol(e))
            return symbol_backward();
        switch (e.kind()) {
        case syntax_class::math:
            if (whole_expressions && at > text.begin() && text.byte(at - 1) == c)
                --at;
            return math_delimiter();
        case syntax_class::close:
            return enter();
        case syntax_class::open:
            return leave();
        case syntax_class::string:
            return string_backward(e.match() ? e.match() : c);
        default:
            return progress::going_on;
        }
    }

public:
    expression_scanner(buffer* b, int from, int depth, bool whole_expressions)
        : text(b), at(text.clipped(from)), depth(depth), minimum_depth(std::min(depth, 0)),
          whole_expressions(whole_expressions)
    {
    }

    int position() const { return at; }

    // Moves over one expression. Returns `going_on' if there is none.
    progress skip(bool forward)
    {
        quit_check();
        at = text.clipped(at);
        while (at != (forward ? text.end() : text.begin())) {
            progress result = forward ? step_forward() : step_backward();
            if (result != progress::going_on)
                return result;
        }
        return depth == 0 ? progress::going_on : progress::unbalanced;
    }
};
} // namespace

static Lisp_Object scan_balanced_expressions(buffer* b, Lisp_Object from, Lisp_Object count,
                                             Lisp_Object depth, bool whole_expressions,
                                             bool no_error)
{
    check_integer(from);
    check_integer(count);
    check_integer(depth);
    expression_scanner scanner(b, unbox_int(from), unbox_int(depth), whole_expressions);
    for (int left = std::abs(unbox_int(count)); left > 0; --left) {
        progress result = scanner.skip(unbox_int(count) > 0);
        if (result == progress::complete)
            continue;
        if (result == progress::unbalanced && !no_error)
            signal_error_formatted("Unbalanced parentheses");
        if (result == progress::premature_end && !no_error)
            signal_error_formatted("Containing expression ends prematurely");
        return nil;
    }
    return box_int(scanner.position());
}

// (scan-lists FROM COUNT DEPTH &optional BUFFER NOERROR)
// Return the position after COUNT lists from FROM, or nil if there are fewer.
// If COUNT is negative, scan backward. DEPTH is usually 0. If it is positive, first
// go out of DEPTH nested lists, and count this as one list. If it is negative, first
// go into -DEPTH nested lists, and count this as one list. If NOERROR is non-nil,
// return nil for unbalanced parentheses instead of signalling an error.
static Lisp_Object scan_lists(Lisp_Object from, Lisp_Object count, Lisp_Object depth,
                              Lisp_Object buffer, Lisp_Object no_error)
{
    return scan_balanced_expressions(buffer_from_arg(buffer, true), from, count, depth, false,
                                     no_error != nil);
}

// (scan-sexps FROM COUNT &optional BUFFER NOERROR)
// Return the position after COUNT expressions from FROM, or nil if there are fewer.
// If COUNT is negative, scan backward. Expressions are words, symbols, strings,
// lists, and math text such as $x$. If NOERROR is non-nil, return nil for
// unbalanced parentheses instead of signalling an error.
static Lisp_Object scan_sexps(Lisp_Object from, Lisp_Object count, Lisp_Object buffer,
                              Lisp_Object no_error)
{
    return scan_balanced_expressions(buffer_from_arg(buffer, true), from, count, box_int(0), true,
                                     no_error != nil);
}

constinit primitive expression_primitives[] = {
    {"scan-lists", scan_lists, required(3)},
    {"scan-sexps", scan_sexps, required(2)},
};

constinit forwarded_variable expression_variables[] = {
    // *Non-nil means that motion over expressions skips comments.
    {"parse-sexp-ignore-comments", parse_sexp_ignore_comments},
};

void define_expression_primitives()
{
    define_primitives(expression_primitives);
}

void define_expression_variables()
{
    parse_sexp_ignore_comments = false;
    define_forwarded_variables(expression_variables);
}
