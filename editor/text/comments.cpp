// Finding the ends of comments, and moving over them.

#include "core/errors.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax_scanner.hpp"

// ---- Delimiters

// The comment flags of an entry: which characters of a starter and an ender it can be.
enum comment_flag {
    starts_1 = 0xc0,
    starts_2 = 0x30,
    ends_1 = 0x0c,
    ends_2 = 0x03,
};

static int mask_of_flags(int flags)
{
    return flags & comment_style_a   ? comment_style_a
           : flags & comment_style_b ? comment_style_b
                                     : 0;
}

// Two characters delimit a comment when both belong to the same style.
static int mask_of_pair(int first, int first_flags, int second, int second_flags)
{
    for (int style : {comment_style_a, comment_style_b})
        if (first & first_flags & style && second & second_flags & style)
            return style;
    return 0;
}

comment_delimiter syntax_scanner::starter_at(int position, int limit) const
{
    syntax_entry first = entry(position);
    if (first.kind() == syntax_class::comment_start)
        return {1, mask_of_flags(first.comment_flags())};
    if (first.comment_flags() & starts_1 && position + 1 < limit)
        if (int mask = mask_of_pair(first.comment_flags(), starts_1,
                                    entry(position + 1).comment_flags(), starts_2))
            return {2, mask};
    return {0, 0};
}

comment_delimiter syntax_scanner::ender_at(int position, int limit) const
{
    syntax_entry last = entry(position);
    if (last.kind() == syntax_class::comment_end)
        return {1, mask_of_flags(last.comment_flags())};
    if (last.comment_flags() & ends_2 && position > limit && !is_quoted(position - 1))
        if (int mask = mask_of_pair(entry(position - 1).comment_flags(), ends_1,
                                    last.comment_flags(), ends_2))
            return {2, mask};
    return {0, 0};
}

bool syntax_scanner::is_quoted(int position) const
{
    int start = position;
    while (start > begin() && entry(start - 1).is_quote())
        --start;
    return (position - start) % 2 != 0;
}

// ---- The extent of a comment

int syntax_scanner::comment_end(int from, int limit, int mask) const
{
    for (int i = from; i < limit; ++i) {
        syntax_entry e = entry(i);
        int flags = e.comment_flags() & mask;
        if (e.kind() == syntax_class::comment_end && flags)
            return i;
        if (flags & ends_1 && i + 1 < limit && entry(i + 1).comment_flags() & mask & ends_2)
            return i + 2;
    }
    return -1;
}

// Going backward, a starter counts if an even number of string quotes lies between it and the
// ender. When the quotes leave a doubt, as one in the comment itself does, the text is read forward
// from the beginning of the definition.
int syntax_scanner::comment_start(int ender, int limit, int mask) const
{
    int found = -1, quote = -1;
    bool in_string = false, found_in_string = false, mixed_quotes = false, quote_inside = false;
    for (int i = ender - 1; i >= limit; --i) {
        syntax_entry e = entry(i);
        if (is_quoted(i))
            continue;
        if (e.kind() == syntax_class::string) {
            in_string = !in_string;
            mixed_quotes |= quote >= 0 && quote != byte(i);
            quote = byte(i);
        }
        if (starter_at(i, ender).mask & mask) {
            if (found < 0)
                quote_inside = quote >= 0;
            found = i;
            found_in_string = in_string;
            continue;
        }
        bool ends_comment =
            e.comment_flags() & mask && (e.kind() == syntax_class::comment_end ||
                                         (e.comment_flags() & mask & ends_1 && i + 1 < ender &&
                                          entry(i + 1).comment_flags() & mask & ends_2));
        bool starts_definition =
            e.kind() == syntax_class::open && (i == limit || byte(i - 1) == '\n');
        if (ends_comment || starts_definition)
            break;
    }
    if (found < 0)
        return ender;
    if (!found_in_string && !mixed_quotes && !quote_inside)
        return found;
    parse_state state = parse_state_forward(b, toplevel_form_start(b, ender), ender,
                                            no_target_depth, false, {}, false);
    return state.in_comment ? state.comment_start : ender;
}

// ---- Motion

// Both move POSITION over whitespace and one comment; false: something else is in the way.
static bool skip_comment_forward(const syntax_scanner& text, int* position)
{
    for (; *position < text.end(); ++*position) {
        if (text.is_quoted(*position))
            continue;
        if (comment_delimiter starter = text.starter_at(*position, text.end()); starter.length) {
            int end = text.comment_end(*position + starter.length, text.end(), starter.mask);
            *position = end < 0 ? text.end() : end;
            return end >= 0;
        }
        syntax_class kind = text.entry(*position).kind();
        if (kind != syntax_class::whitespace && kind != syntax_class::comment_end)
            return false;
    }
    return true;
}

static bool skip_comment_backward(const syntax_scanner& text, int* position)
{
    while (*position > text.begin()) {
        int last = *position - 1;
        if (text.is_quoted(last)) {
            *position -= 2;
            continue;
        }
        if (comment_delimiter ender = text.ender_at(last, text.begin()); ender.length) {
            *position = text.comment_start(*position - ender.length, text.begin(), ender.mask);
            return true;
        }
        syntax_class kind = text.entry(last).kind();
        if (kind != syntax_class::whitespace && kind != syntax_class::comment_start)
            return false;
        --*position;
    }
    return true;
}

// (forward-comment COUNT &optional BUFFER)
// Move point over COUNT comments and the whitespace around them, backward if COUNT is negative.
// Return t, or nil when something else stopped it.
static Lisp_Object forward_comment(Lisp_Object count, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    check_integer(count);
    syntax_scanner text(b);
    int position = b->point_char;
    auto* skip = unbox_int(count) > 0 ? skip_comment_forward : skip_comment_backward;
    bool clear = true;
    for (int left = std::abs(unbox_int(count)); clear && left > 0; --left) {
        quit_check();
        position = text.clipped(position);
        clear = skip(text, &position);
    }
    if (b->live())
        move_buffer_point(b, text.clipped(position));
    return box_bool(clear);
}

// (backward-prefix-chars &optional BUFFER)
// Move point back over the characters that belong in front of an expression, like quotes.
static Lisp_Object backward_prefix_chars(Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    syntax_scanner text(b);
    auto is_prefix = [&](int position) {
        syntax_entry e = text.entry(position);
        return (e.kind() == syntax_class::prefix || e.is_prefix()) && !text.is_quoted(position);
    };
    int position = b->point_char;
    while (position > text.begin() && is_prefix(position - 1))
        --position;
    move_buffer_point(b, position);
    return nil;
}

constinit primitive comment_primitives[] = {
    {"forward-comment", forward_comment, required(1)},
    {"backward-prefix-chars", backward_prefix_chars, required(0)},
};

void define_comment_primitives()
{
    define_primitives(comment_primitives);
}
