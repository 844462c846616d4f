// `replace-match'. The new text is composed as a string, including its case, before anything is changed.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/value_stack.hpp"
#include "text/case_tables.hpp"
#include "text/changes.hpp"
#include "text/match_data.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax.hpp"

#include <algorithm>
#include <string>
#include <vector>

namespace {
// The last match: in STRING or, if that is nil, in the buffer. The buffer's case and syntax tables apply to both.
struct matched_text {
    buffer* b;
    Lisp_Object string;
    std::vector<match_span> groups;

    bool is_valid(match_span span) const
    {
        int low = string == nil ? b->begv_char : 0,
            high = string == nil ? b->zv_char : as_string(string).size;
        return low <= span.start && span.start <= span.end && span.end <= high;
    }
    text_runs runs() const
    {
        auto [start, end] = groups[0];
        if (string == nil)
            return runs_between(b, start, end);
        return {text_run(reinterpret_cast<unsigned char*>(as_string(string).data) + start,
                         size_t(end - start)),
                {}};
    }
    // Copying one group may run Lisp that changes the text, so each group's range is checked.
    Lisp_Object copy_of(match_span span) const
    {
        if (!b->live() || !is_valid(span))
            return new_string_uninitialized(0);
        return string == nil ? buffer_range_to_string(b, span.start, span.end - span.start)
                             : substring(string, box_int(span.start), box_int(span.end));
    }
};

// One of \u, \l, \U, \L and \E, and its position in the new text.
struct case_escape {
    int position;
    char letter;
};
} // namespace

// ---- Composing the new text

// Replaces the escapes in SOURCE with their meaning. Those that change the case are moved to CASE_ESCAPES.
static Lisp_Object expand_escapes(Lisp_Object source, const matched_text& match,
                                  std::vector<case_escape>& case_escapes)
{
    const bool in_string = match.string != nil;
    const int size = as_string(source).size;
    value_stack_scope scope;
    const char* text = as_string(source).data;
    Lisp_Object* pieces = value_stack_take(2 * int(std::count(text, text + size, '\\')) + 1);
    int count = 0, length = 0, copied = 0;
    auto add = [&](Lisp_Object piece) {
        length += as_string(piece).size;
        pieces[count++] = piece;
    };
    auto copy_until = [&](int end) {
        if (copied < end)
            add(substring(source, box_int(copied), box_int(end)));
    };

    for (int at = 0; at + 1 < size; ++at) {
        if (as_string(source).data[at] != '\\')
            continue;
        char letter = as_string(source).data[at + 1];
        int group = letter == '&' ? 0 : '1' <= letter && letter <= '9' ? letter - '0' : -1;
        bool is_group = group >= 0 && group < int(match.groups.size());
        bool is_case = letter && std::strchr("ULEul", letter);
        bool took_part = is_group && match.groups[size_t(group)].start >= 0;
        if (in_string && !took_part && !is_case && letter != '\\') {
            ++at; // this is no escape: keep both characters
            continue;
        }
        copy_until(at);
        ++at;
        copied = is_group || is_case ? at + 1 : at;
        if (took_part)
            add(match.copy_of(match.groups[size_t(group)]));
        if (is_case)
            case_escapes.push_back({length, letter});
    }
    copy_until(size);
    return concat(count, pieces);
}

// ---- Case

enum class case_action { none, all_caps, capitalize_initials };

static case_action case_action_for(const matched_text& match)
{
    bool some_lower = false, some_upper = false, several_letters = false, initial_not_upper = false;
    bool in_word = false;
    std::string text;
    for (text_run run : {match.runs().first, match.runs().second})
        text.append(run.begin(), run.end());
    for (std::string_view rest = text; !rest.empty();) {
        char32_t code = take_character(&rest, whole_letters_wanted());
        bool lower = is_lower_case(match.b, code), upper = is_upper_case(match.b, code);
        some_lower |= lower;
        some_upper |= upper;
        several_letters |= in_word && (lower || upper);
        initial_not_upper |= !in_word && !upper;
        in_word = continues_word(match.b->syntax_table, code, in_word);
    }
    if (!some_lower && several_letters)
        return case_action::all_caps;
    if (initial_not_upper)
        return case_action::none;
    if (several_letters)
        return case_action::capitalize_initials;
    return some_upper ? case_action::all_caps : case_action::none;
}

// \u\L and \L\u both capitalize: \u changes the first character, and \L the rest.
static void apply_case_escapes(Lisp_Object text, const std::vector<case_escape>& escapes,
                               const buffer* b)
{
    if (escapes.empty())
        return;
    auto next = escapes.begin();
    char mode = 'E';
    for (int i = 0; i < as_string(text).size;) {
        char once = 0;
        for (; next != escapes.end() && next->position <= i; ++next)
            if (next->letter != 'u' && next->letter != 'l')
                mode = next->letter;
            else if (!once)
                once = next->letter;
        char action = once ? once : mode;
        char* at = as_string(text).data + i;
        auto [bytes, code] =
            first_character({at, size_t(as_string(text).size - i)}, whole_letters_wanted());
        if (action != 'E')
            put_character(with_case(b, code, action == 'u' || action == 'U'), at);
        i += bytes;
    }
}

// ---- Replacing

static void replace_in_buffer(buffer* b, match_span match, Lisp_Object text)
{
    int group = open_change_group(b, match.start, match.end);
    move_buffer_point(b, match.start);
    insert_lisp_string_at(b, -1, text, 0);
    delete_text_range(b, b->point_char, b->point_char + match.end - match.start, 0);
    close_change_group(b, group);
}

static matched_text last_match(Lisp_Object string, Lisp_Object string_buffer)
{
    if (string == nil && !is<buffer>(last_searched_object))
        signal_error_formatted("last thing matched was not a buffer");
    if (string != nil) {
        check_string(string);
        if (last_searched_object != t)
            signal_error_formatted("last thing matched was not a string");
    }
    const match_registers& data = match_data_registers;
    if (data.count == 0)
        signal_error_formatted("replace-match called before any match found");
    buffer* b = buffer_from_arg(string == nil ? last_searched_object : string_buffer, true);
    matched_text match{b, string, {data.spans, data.spans + data.count}};
    match_span whole = match.groups[0];
    if (!match.is_valid(whole))
        signal_args_out_of_range(box_int(whole.start), box_int(whole.end));
    return match;
}

// (replace-match NEWTEXT &optional FIXEDCASE LITERAL STRING STRBUFFER)
// Replace the last search's match with NEWTEXT, and leave point after it.
// Unless FIXEDCASE is non-nil, adapt the case of NEWTEXT to the replaced text:
// all capitals, or capitalized words. Unless LITERAL is non-nil, these have a
// meaning in NEWTEXT:
//   \& the whole match; \N what the Nth \(...\) matched; \\ a backslash;
//   \u, \l the next character in upper or lower case;
//   \U, \L the following text in upper or lower case, up to \E.
// If the last search was in a string, STRING must be that string. In this
// case, return a copy of STRING with the match replaced, and use the case table
// and the syntax table of STRBUFFER.
static Lisp_Object replace_match(Lisp_Object new_text, Lisp_Object fixed_case, Lisp_Object literal,
                                 Lisp_Object string, Lisp_Object string_buffer)
{
    check_string(new_text);
    matched_text match = last_match(string, string_buffer);
    match_span whole = match.groups[0];
    case_action action = fixed_case == nil ? case_action_for(match) : case_action::none;

    Lisp_Object text = new_text, buffer = to_lisp(match.b);
    gc_protect guard(text, buffer);
    std::vector<case_escape> case_escapes;
    if (literal == nil)
        text = expand_escapes(new_text, match, case_escapes);
    if (!match.b->live()) // copying a group may have run Lisp that killed it
        return nil;
    if (action == case_action::all_caps)
        text = upcase(text, buffer);
    else if (action == case_action::capitalize_initials)
        text = upcase_initials(text, buffer);
    apply_case_escapes(text, case_escapes, match.b);

    if (string != nil)
        return concat_three_strings(substring(string, box_int(0), box_int(whole.start)), text,
                                    substring(string, box_int(whole.end), nil));
    if (match.b->live() && match.is_valid(whole))
        replace_in_buffer(match.b, whole, text);
    return nil;
}

constinit primitive replace_match_primitives[] = {
    {"replace-match", replace_match, required(1)},
};

void define_replace_match_primitives()
{
    define_primitives(replace_match_primitives);
}
