// Parsing program text forward: the depth of nesting at a position, and whether it is in a string or comment.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "text/line_scan.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax_scanner.hpp"

// ---- Definitions

static struct {
    uint32_t buffer_uid;
    int modify_count, begin, position, answer;
} last_form_start;

int toplevel_form_start(buffer* b, int position)
{
    auto& last = last_form_start;
    if (last.buffer_uid == b->uid && last.modify_count == b->text->modify_count &&
        last.begin == b->begv_char && last.answer <= position && position <= last.position + 1000)
        return last.answer;
    int start = position;
    for (;;) {
        start = scan_to_newline_quiet(b, start, -1);
        if (start == b->begv_char)
            break;
        syntax_class kind = start < b->zv_char ? syntax_at(b, start).kind() : syntax_class::word;
        if (kind == syntax_class::open)
            break;
        if (kind == syntax_class::close && start < position) { // a definition ends there
            ++start;
            break;
        }
        --start;
    }
    last = {b->uid, b->text->modify_count, b->begv_char, position, start};
    return start;
}

// ---- The parser

namespace {
struct parser_state {
    struct level {
        int last = -1;     // start of the last expression, which may not have ended yet
        int complete = -1; // start of the last complete expression
    };
    static constexpr int level_count = 100;

    parse_state state;
    int at = 0;
    int level_index = 0;
    level levels[level_count];
};

class parser : parser_state {
    syntax_scanner text;
    int limit;
    const int target_depth;
    const bool stop_before, comment_stop;
    level* inner = levels;

    bool ends_quoted()
    {
        state.quoted = at >= limit;
        return state.quoted;
    }

    // The following functions parse from `at' on. They return false if the parse ends.

    bool read_symbol()
    {
        for (; at < limit; ++at) {
            syntax_entry e = text.entry(at);
            if (e.is_quote()) {
                ++at;
                if (ends_quoted())
                    return false;
            } else if (!e.is_word() && e.kind() != syntax_class::symbol &&
                       e.kind() != syntax_class::prefix) {
                break;
            }
        }
        inner->complete = inner->last;
        return true;
    }

    bool read_quoted_symbol()
    {
        if (ends_quoted())
            return false;
        ++at;
        return read_symbol();
    }

    bool read_string()
    {
        for (; at < limit && text.byte(at) != state.string_end; ++at) {
            syntax_entry e = text.entry(at);
            if (e.ends_string())
                break;
            if (e.is_quote()) {
                ++at;
                if (ends_quoted())
                    return false;
            }
        }
        if (at >= limit)
            return false;
        at += text.byte(at) == state.string_end;
        state.string_end = -1;
        inner->complete = inner->last;
        return true;
    }

    bool read_comment(int mask)
    {
        int end = text.comment_end(at, limit, mask);
        at = end < 0 ? limit : end;
        if (end < 0)
            return false;
        state.in_comment = state.comment_style_b = false;
        return true;
    }

    bool begin_comment(comment_delimiter starter)
    {
        state.comment_start = at;
        state.in_comment = true;
        state.comment_style_b = starter.mask == comment_style_b;
        at += starter.length;
        return !comment_stop && read_comment(starter.mask);
    }

    bool open_list()
    {
        inner->last = at++;
        if (++inner == levels + level_count)
            signal_error_formatted("Nesting too deep for parser");
        *inner = {};
        return ++state.depth != target_depth;
    }

    bool close_list()
    {
        ++at;
        --state.depth;
        state.minimum_depth = std::min(state.minimum_depth, state.depth);
        if (inner > levels)
            --inner;
        inner->complete = inner->last;
        return state.depth != target_depth;
    }

    bool resume()
    {
        bool quoted = state.quoted;
        state.quoted = false;
        if (state.in_comment)
            return read_comment(state.comment_style_b ? comment_style_b : comment_style_a);
        if (state.string_end >= 0) {
            if (quoted) {
                if (ends_quoted())
                    return false;
                ++at;
            }
            return read_string();
        }
        return !quoted || read_quoted_symbol();
    }

    bool read_next()
    {
        if (comment_delimiter starter = text.starter_at(at, limit); starter.length)
            return begin_comment(starter);
        syntax_entry e = text.entry(at);
        if (e.is_prefix()) {
            ++at;
            return true;
        }
        switch (e.kind()) {
        case syntax_class::escape:
        case syntax_class::character_quote:
            if (stop_before)
                return false;
            inner->last = at++;
            return read_quoted_symbol();
        case syntax_class::word:
        case syntax_class::symbol:
        case syntax_class::extended_word:
            if (stop_before)
                return false;
            inner->last = at++;
            return read_symbol();
        case syntax_class::open:
            return !stop_before && open_list();
        case syntax_class::close:
            return close_list();
        case syntax_class::string:
            if (stop_before)
                return false;
            state.string_end = e.match() ? e.match() : text.byte(at);
            inner->last = at++;
            return read_string();
        default:
            ++at;
            return true;
        }
    }

public:
    parser(buffer* b, int from, int end, int target_depth, bool stop_before, const parse_state& old,
           bool comment_stop)
        : text(b), limit(end), target_depth(target_depth), stop_before(stop_before),
          comment_stop(comment_stop)
    {
        at = from;
        state = old;
        state.minimum_depth = state.depth;
    }

    void continue_from(const parser_state& last)
    {
        static_cast<parser_state&>(*this) = last;
        inner = levels + level_index;
    }

    // The state from which a later parse can continue. Null if the following text could still change the
    // meaning of the last characters.
    const parser_state* finished()
    {
        if (at != limit || state.quoted || text.is_quoted(at - 1))
            return nullptr;
        syntax_entry last = text.entry(at - 1);
        bool in_code = !state.in_comment && state.string_end < 0;
        if (last.comment_flags() & (starts_1 | ends_1) ||
            (in_code && last.kind() != syntax_class::whitespace &&
             last.kind() != syntax_class::comment_end))
            return nullptr;
        level_index = int(inner - levels);
        return this;
    }

    parse_state run()
    {
        if (at < limit && resume())
            for (;;) {
                quit_check();
                limit = std::min(limit, text.end());
                if (at >= limit || !read_next())
                    break;
            }
        state.last_complete = inner->complete;
        state.innermost_list = inner == levels ? -1 : inner[-1].last;
        state.position = std::min(at, limit);
        return state;
    }
};
} // namespace

// ---- Continuing the last parse

// Everything that determines how the text of a buffer is parsed.
struct parse_rules {
    uint32_t buffer_uid;
    int begin;
    Lisp_Object syntax[2][256]; // the buffer's table and the standard one
};

// Indenting successive lines needs the state at one position after another, always parsed from the same start. So
// the last state is kept with its position, and a later parse continues there if the text before is unchanged.
static constinit struct {
    parse_rules rules;
    int modify_count, from;
    parser_state last;
} kept{};

static parse_rules rules_of(const buffer* b)
{
    parse_rules rules{b->uid, b->begv_char, {}};
    std::memcpy(rules.syntax[0], as_vector(b->syntax_table).contents, sizeof rules.syntax[0]);
    std::memcpy(rules.syntax[1], as_vector(standard_syntax_table).contents, sizeof rules.syntax[1]);
    return rules;
}

void adjust_kept_parse_after_change(const buffer* b, int start)
{
    if (kept.rules.buffer_uid != b->uid)
        return;
    if (start >= kept.last.at)
        kept.modify_count = b->text->modify_count;
    else
        kept.rules.buffer_uid = 0;
}

parse_state parse_state_forward(buffer* b, int from, int end, int target_depth, bool stop_before,
                                parse_state state, bool comment_stop)
{
    parser parser(b, from, end, target_depth, stop_before, state, comment_stop);
    if (target_depth != no_target_depth || stop_before || comment_stop || state != parse_state{} ||
        from >= end)
        return parser.run();
    int modify_count = b->text->modify_count;
    parse_rules rules = rules_of(b);
    if (kept.modify_count == modify_count && kept.from == from && kept.last.at <= end &&
        std::memcmp(&kept.rules, &rules, sizeof rules) == 0)
        parser.continue_from(kept.last);
    state = parser.run();
    // A quit check may have run Lisp code that changed or killed the buffer.
    if (b->live() && b->text->modify_count == modify_count)
        if (const parser_state* last = parser.finished())
            kept = {rules, modify_count, from, *last};
    return state;
}

// ---- The primitive

static parse_state state_from_lisp(Lisp_Object list)
{
    parse_state state;
    auto element = [list](int n) { return nth(box_int(n), list); };
    auto number = [&](int n, int without) {
        Lisp_Object x = element(n);
        if (x == nil)
            return without;
        check_integer(x);
        return unbox_int(x);
    };
    state.depth = number(0, 0);
    state.string_end = number(3, -1);
    state.in_comment = element(4) != nil;
    state.quoted = element(5) != nil;
    state.comment_style_b = element(7) != nil;
    return state;
}

static Lisp_Object state_to_lisp(const parse_state& state)
{
    auto number = [](int n) { return n < 0 ? nil : box_int(n); };
    Lisp_Object parts[] = {box_int(state.depth),         number(state.innermost_list),
                           number(state.last_complete),  number(state.string_end),
                           box_bool(state.in_comment),   box_bool(state.quoted),
                           box_int(state.minimum_depth), box_bool(state.comment_style_b)};
    return list(int(std::size(parts)), parts);
}

// (parse-partial-sexp FROM TO &optional TARGETDEPTH STOPBEFORE OLDSTATE COMMENTSTOP BUFFER)
// Parse the text from FROM to TO and return the syntactic state there.
// Point moves to where the parse stopped. The state is
//   (DEPTH LIST-START LAST-START STRING-END IN-COMMENT QUOTED MINIMUM-DEPTH COMMENT-STYLE)
// DEPTH is the depth in parentheses, LIST-START the start of the innermost
// list and LAST-START that of the last complete expression, or nil. STRING-END
// is the character that ends the current string, or nil. QUOTED is t after an
// escape character, COMMENT-STYLE is t in a comment of the second style. The
// parse stops at depth TARGETDEPTH; if STOPBEFORE is non-nil, at the start of an
// expression; if COMMENTSTOP is non-nil, at the start of a comment. It starts in
// the state OLDSTATE, which an earlier call returned.
static Lisp_Object parse_partial_sexp(Lisp_Object from, Lisp_Object to, Lisp_Object target_depth,
                                      Lisp_Object stop_before, Lisp_Object old_state,
                                      Lisp_Object comment_stop, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    int start, end, target = no_target_depth;
    if (target_depth != nil) {
        check_integer(target_depth);
        target = unbox_int(target_depth);
    }
    buffer_range_from_args(b, from, to, &start, &end, 0);
    parse_state state = parse_state_forward(b, start, end, target, stop_before != nil,
                                            state_from_lisp(old_state), comment_stop != nil);
    if (b->live())
        move_buffer_point(b, state.position);
    return state_to_lisp(state);
}

constinit primitive parse_primitives[] = {
    {"parse-partial-sexp", parse_partial_sexp, required(2)},
};

void define_parse_primitives()
{
    last_form_start = {};
    kept = {};
    define_primitives(parse_primitives);
}
