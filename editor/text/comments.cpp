// Finding the ends of comments, and skipping comments.

#include "core/errors.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax_scanner.hpp"

// ---- Delimiters

static int mask_of_flags(int flags)
{
    return flags & comment_style_a   ? comment_style_a
           : flags & comment_style_b ? comment_style_b
                                     : 0;
}

// Two characters form a delimiter if both belong to the same style.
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
    if (position <= begin() || !entry(position - 1).is_quote())
        return false;
    const int now = b->text->modify_count;
    const bool follows = escapes.modify_count == now && escapes.begin <= position;
    const int known = follows ? escapes.end : begin();
    int start = position;
    while (start > known && entry(start - 1).is_quote())
        --start;
    if (follows && start <= known)
        start = escapes.begin;
    escapes = {now, start, position};
    return (position - start) % 2 != 0;
}

// ---- The range of a comment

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

// Usually, there is one starter before the ender, and it starts the comment. But if there is another delimiter
// or a string quote between them, the starter may be inside a comment or a string. Then the text is parsed from
// the start of the definition.
int syntax_scanner::comment_start(int ender, int limit, int mask)
{
    int found = -1;
    bool doubtful = false, other_seen = false;
    for (int i = ender - 1; i >= limit; --i) {
        syntax_entry e = entry(i);
        if (is_quoted(i))
            continue;
        comment_delimiter other = ender_at(i, limit);
        other_seen |=
            e.kind() == syntax_class::string || (other.length == 2 && !(other.mask & mask));
        if (comment_delimiter starter = starter_at(i, ender); starter.length) {
            doubtful |= found >= 0 || other_seen || !(starter.mask & mask);
            if (starter.mask & mask)
                found = i;
            continue;
        }
        bool ends_comment =
            e.comment_flags() & mask && (e.kind() == syntax_class::comment_end ||
                                         (e.comment_flags() & mask & ends_1 && i + 1 < ender &&
                                          entry(i + 1).comment_flags() & mask & ends_2));
        bool starts_definition =
            e.kind() == syntax_class::open && (i == limit || byte(i - 1) == '\n');
        // This may be the /*/ at the start of a comment, not the end of an earlier one.
        if (ends_comment && i > limit && starter_at(i - 1, ender).length == 2)
            return comment_start_from_definition(ender);
        if (ends_comment || starts_definition)
            break;
    }
    if (found < 0)
        return ender;
    return doubtful ? comment_start_from_definition(ender) : found;
}

int syntax_scanner::comment_start_from_definition(int ender)
{
    int begin = toplevel_form_start(b, ender);
    if (comments.modify_count != b->text->modify_count || comments.begin != begin ||
        comments.end < ender) {
        comments = {b->text->modify_count, begin, ender, {}};
        parse_state state;
        state.position = begin;
        do {
            state =
                parse_state_forward(b, state.position, ender, no_target_depth, false, state, true);
            if (state.in_comment)
                comments.starts.push_back(state.comment_start);
        } while (state.in_comment && state.position < ender);
    }
    auto next = std::lower_bound(comments.starts.begin(), comments.starts.end(), ender);
    if (next == comments.starts.begin())
        return ender;
    int start = next[-1];
    comment_delimiter starter = starter_at(start, ender);
    return starter.length && comment_end(start + starter.length, ender, starter.mask) < 0 ? start
                                                                                          : ender;
}

// ---- Motion

// These two functions move POSITION over whitespace and one comment. They return false if other text comes
// first, or if the comment does not end.
static bool skip_comment_forward(syntax_scanner& text, int* position)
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

static bool skip_comment_backward(syntax_scanner& text, int* position)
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
// Move point over COUNT comments and the whitespace on the way to them; backward if COUNT is negative.
// Return t, or nil if something else was in the way or a comment does not end.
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
        const int start = position = text.clipped(position);
        clear = skip(text, &position);
        if (position == start) // nothing left to skip
            break;
    }
    if (b->live())
        move_buffer_point(b, text.clipped(position));
    return box_bool(clear);
}

// (backward-prefix-chars &optional BUFFER)
// Move point back over the prefix characters of an expression, such as quotes.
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
