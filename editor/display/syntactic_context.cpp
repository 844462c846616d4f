// Finds whether a position is in a string or a comment, and how deep in parentheses. Highlighting
// asks for one position after another, so each scan continues the last one. Changes of the text
// adjust the saved state.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"
#include "text/positions.hpp"
#include "text/syntax_scanner.hpp"
#include "text/text.hpp"

#include <algorithm>

static constinit struct {
    symbol_global comment{"comment"}, block_comment{"block-comment"},
        beginning_of_defun{"beginning-of-defun"}, scan_lists{"scan-lists"};
} symbols;

// `block_comment' is any comment that starts with two characters, even a line comment such as // in C.
enum class text_context { none, string, comment, block_comment };
enum class delimiter { none, starter_begun, starter_complete, ender_begun };

struct syntax_scan_state {
    int region_start; // a position outside of strings, comments and parentheses
    int scanned_to;
    // Also a position outside of strings, comments and parentheses, or the end of the text.
    // A value less than region_start means that the end is unknown.
    int region_end;
    struct buffer* buffer;
    text_context context;
    delimiter delimiter_seen;
    int comment_style; // a mask; 0: none
    unsigned char string_terminator;
    int depth;
    bool escaped;
    bool recheck_start; // the scan started far from the requested position: look for a nearer start
};

static constinit syntax_scan_state state;
// The state at the start of the current line, or where the scan began if that is later.
static constinit syntax_scan_state line_start_state;

// What was accessible when region_end was found. With more text, the region can be in a comment.
static constinit int accessible_start, hidden_after_end;

// The states at the starts of two earlier lines, because highlighting often returns to them. The first
// is for the line nearer to the end of the text. Their region_start and region_end can be outdated.
static constinit syntax_scan_state earlier_states[2];
constexpr int distance_of_earlier_states = 1000;

constexpr int far_from_region = 3000, long_region = 6000;

// ---- Comment flags

constexpr int starter_first = 0xc0, starter_second = 0x30, ender_first = 0x0c, ender_second = 0x03;
constexpr int style_a = 0xaa, style_b = 0x55;

static int own_style(int flags)
{
    return flags & style_a ? style_a : flags & style_b ? style_b : 0;
}

// Return the comment style that both characters of a delimiter share, or 0.
static int common_style(int first, int second)
{
    return (first & style_a) && (second & style_a)   ? style_a
           : (first & style_b) && (second & style_b) ? style_b
                                                     : 0;
}

// ---- Changes of the text

static void empty_states()
{
    state = line_start_state = earlier_states[0] = earlier_states[1] = {};
}

static bool go_back_to_earlier_state(int position)
{
    for (const syntax_scan_state& earlier : earlier_states)
        if (earlier.scanned_to != 0 && earlier.scanned_to <= position) {
            int start = state.region_start, end = state.region_end;
            state = earlier;
            state.region_start = start;
            state.region_end = end;
            state.recheck_start = false;
            line_start_state = state;
            return true;
        }
    return false;
}

void reset_syntax_cache_for_buffer(buffer* b)
{
    if (state.buffer == b)
        empty_states();
}

void adjust_syntax_cache_after_change(buffer* b, int start, int old_end, int new_end)
{
    if (state.buffer != b)
        return;
    int change = new_end - old_end;
    for (syntax_scan_state& s : earlier_states)
        if (s.scanned_to > start)
            s = {};
    if (old_end <= state.region_start - 1) {
        for (syntax_scan_state* s : {&state, &line_start_state})
            for (int* position : {&s->region_start, &s->scanned_to, &s->region_end})
                *position += change;
        return;
    }
    if (start <= state.region_start ||
        (line_start_state.scanned_to > start && !go_back_to_earlier_state(start))) {
        empty_states();
        return;
    }
    if (state.scanned_to > start)
        state = line_start_state;
    if (start > state.region_end)
        return;
    bool is_insertion = old_end == start;
    bool end_is_known = is_insertion || old_end <= state.region_end - 2;
    state.region_end = line_start_state.region_end =
        end_is_known ? state.region_end + change : state.region_start - 1;
}

// ---- Where to scan from

static int defun_start(buffer* b, int position)
{
    if (position == b->begv_char)
        return position;
    int depth = binding_depth();
    push_unwind_handler(set_buffer_if_live, current_buffer());
    set_buffer(to_lisp(b));
    push_saved_excursion();
    goto_char(box_int(position), nil);
    call_lisp(symbols.beginning_of_defun);
    int start = std::min(b->point_char, position);
    unwind_to_depth(depth);
    return start;
}

static int expression_end(buffer* b, int start)
{
    Lisp_Object end =
        call_lisp(symbols.scan_lists, box_int(start), box_int(1), box_int(0), to_lisp(b), t);
    return end == nil ? b->zv_char : unbox_int(end);
}

static void begin_scan_at(buffer* b, int position)
{
    state.scanned_to = position;
    state.context = text_context::none;
    state.delimiter_seen = delimiter::none;
    state.comment_style = state.string_terminator = 0;
    state.depth = 0;
    state.escaped = position > 1 && text_byte(b, position - 1) == '\\';
    line_start_state = state;
    earlier_states[0] = earlier_states[1] = {};
}

static void note_line_start()
{
    line_start_state = state;
    if (state.scanned_to >= earlier_states[0].scanned_to + distance_of_earlier_states) {
        earlier_states[1] = earlier_states[0];
        earlier_states[0] = state;
    }
}

static void prepare_syntax_scan(buffer* b, int position)
{
    int hidden = b->text->end_char - b->zv_char;
    if (state.buffer != b || position < state.region_start || b->begv_char < accessible_start ||
        hidden < hidden_after_end)
        empty_states();
    for (;;) {
        bool new_start = !state.buffer;
        if (new_start) {
            int start = defun_start(b, position);
            empty_states(); // `beginning-of-defun' may have started another scan
            state.region_start = line_start_state.region_start = start;
            state.region_end = line_start_state.region_end = start - 1;
            state.buffer = line_start_state.buffer = b;
        }
        if (state.region_end < state.region_start) {
            int end = expression_end(b, state.region_start);
            state.region_end = line_start_state.region_end = end;
            accessible_start = b->begv_char;
            hidden_after_end = hidden;
        }
        if (line_start_state.scanned_to != 0 && line_start_state.scanned_to <= position) {
            if (state.scanned_to > position)
                state = line_start_state;
            return;
        }
        if (go_back_to_earlier_state(position))
            return;
        if (position <= state.region_end) {
            begin_scan_at(b, state.region_start);
            return;
        }
        bool is_far = position > state.region_end + far_from_region;
        if (new_start || !is_far) {
            state.recheck_start = is_far;
            begin_scan_at(b, state.region_end);
            return;
        }
        empty_states(); // makes the next pass look for a start nearer to POSITION
    }
}

// ---- Scanning

static void pass_class(syntax_entry entry, unsigned char character)
{
    syntax_scan_state& s = state;
    int style = own_style(entry.comment_flags());
    if (s.context == text_context::string && entry.ends_string()) {
        s.context = text_context::none;
        s.string_terminator = 0;
    }
    bool outside = s.context == text_context::none;
    switch (entry.kind()) {
    case syntax_class::open:
        s.depth += outside;
        break;
    case syntax_class::close:
        s.depth -= outside;
        break;
    case syntax_class::string:
        if (s.context == text_context::string && character == s.string_terminator) {
            s.context = text_context::none;
            s.string_terminator = 0;
        } else if (outside) {
            s.context = text_context::string;
            s.string_terminator = entry.match() ? entry.match() : character;
            s.delimiter_seen = delimiter::none;
        }
        break;
    case syntax_class::escape:
        s.escaped = true;
        break;
    case syntax_class::comment_start:
        if (outside) {
            s.context = text_context::comment;
            s.delimiter_seen = delimiter::none;
            s.comment_style = style;
        }
        break;
    case syntax_class::comment_end:
        if (style == s.comment_style && (s.context == text_context::comment ||
                                         (s.context == text_context::block_comment &&
                                          s.delimiter_seen >= delimiter::starter_complete))) {
            s.context = text_context::none;
            s.delimiter_seen = delimiter::none;
            s.comment_style = 0;
        }
        break;
    default:
        break;
    }
}

// Handle comment delimiters of two characters. PREVIOUS, FLAGS and NEXT() are the comment flags of
// the previous, the current and the next character.
template <class Next> static void pass_delimiter(int previous, int flags, Next next)
{
    syntax_scan_state& s = state;
    bool outside = s.context == text_context::none,
         in_block = s.context == text_context::block_comment;
    if ((flags & starter_second) && outside && s.delimiter_seen == delimiter::starter_begun &&
        (previous & starter_first)) {
        s.delimiter_seen = delimiter::starter_complete;
        s.comment_style = common_style(previous & starter_first, flags & starter_second);
    } else if ((flags & starter_first) && outside && s.delimiter_seen <= delimiter::starter_begun) {
        s.delimiter_seen = delimiter::starter_begun;
        s.comment_style = 0;
    } else if ((flags & ender_second) && in_block && s.delimiter_seen == delimiter::ender_begun &&
               (previous & ender_first)) {
        if (common_style(previous & ender_first, flags & ender_second) == s.comment_style) {
            s.context = text_context::none;
            s.delimiter_seen = delimiter::none;
            s.comment_style = 0;
        }
    } else if ((flags & ender_first) && in_block) {
        if (common_style(flags & ender_first, next() & ender_second) == s.comment_style &&
            s.delimiter_seen >= delimiter::starter_complete)
            s.delimiter_seen = delimiter::ender_begun;
    } else if (s.delimiter_seen == delimiter::starter_begun) {
        s.delimiter_seen = delimiter::none;
    } else if (s.delimiter_seen == delimiter::ender_begun) {
        s.delimiter_seen = delimiter::starter_complete;
    }
    if (s.delimiter_seen == delimiter::starter_complete && s.context == text_context::none)
        s.context = text_context::block_comment;
    if (s.delimiter_seen == delimiter::none && s.context == text_context::block_comment)
        s.context = text_context::none;
}

static void scan_syntax_to(buffer* b, int position)
{
    prepare_syntax_scan(b, position);
    syntax_scan_state& s = state;
    unsigned char previous =
        s.scanned_to <= b->begv_char ? '\n' : (unsigned char)text_byte(b, s.scanned_to - 1);
    while (s.scanned_to < position) {
        auto character = (unsigned char)text_byte(b, s.scanned_to);
        if (s.recheck_start && s.depth == 0 && s.context == text_context::none) {
            if (position > s.region_start + long_region)
                s.region_start = s.scanned_to;
            s.region_end = s.scanned_to;
            line_start_state = s;
        }
        if (previous == '\n')
            note_line_start();
        if (s.escaped) {
            s.escaped = false;
        } else {
            syntax_entry entry = syntax_at(b, s.scanned_to);
            pass_class(entry, character);
            pass_delimiter(syntax_of(b->syntax_table, previous).comment_flags(),
                           entry.comment_flags(), [&] {
                               int next = s.scanned_to + 1;
                               return next < b->zv_char ? syntax_at(b, next).comment_flags() : 0;
                           });
        }
        ++s.scanned_to;
        previous = character;
    }
    s.recheck_start = false;
}

// ---- Primitives

static Lisp_Object context_symbol(text_context context)
{
    switch (context) {
    case text_context::string:
        return shared.string;
    case text_context::comment:
        return symbols.comment;
    case text_context::block_comment:
        return symbols.block_comment;
    default:
        return nil;
    }
}

// (buffer-syntactic-context &optional BUFFER)
// Return the syntactic context of point in BUFFER, by default the current buffer.
// The result is `string', `comment', `block-comment' or nil. It is `block-comment'
// if the comment starts with a delimiter of two characters, even for // in C.
static Lisp_Object buffer_syntactic_context(Lisp_Object x)
{
    buffer* b = buffer_from_arg(x, false);
    scan_syntax_to(b, b->point_char);
    return context_symbol(state.context);
}

// (buffer-syntactic-context-depth &optional BUFFER)
// Return how many parentheses are open at point of BUFFER, by default the current one.
static Lisp_Object buffer_syntactic_context_depth(Lisp_Object x)
{
    buffer* b = buffer_from_arg(x, false);
    scan_syntax_to(b, b->point_char);
    return box_int(state.depth);
}

// (syntactically-sectionize FUNCTION START END &optional BUFFER)
// Call FUNCTION for each string and each comment between START and END.
// Its arguments are the start and end of the text, the symbol `string',
// `comment' or `block-comment', and the depth in parentheses. It is called in
// BUFFER, by default the current buffer.
static Lisp_Object syntactically_sectionize(Lisp_Object function, Lisp_Object from, Lisp_Object to,
                                            Lisp_Object x)
{
    buffer* b = buffer_from_arg(x, false);
    Lisp_Object buffer = to_lisp(b);
    gc_protect guard(buffer);
    int start, end;
    buffer_range_from_args(b, from, to, &start, &end, 0);
    int position = start;
    scan_syntax_to(b, position);
    while (position < end) {
        while (state.context == text_context::none && ++position < end)
            scan_syntax_to(b, position);
        if (position >= end)
            break;
        text_context context = state.context;
        int depth = state.depth, first = position;
        if (context == text_context::block_comment &&
            state.delimiter_seen == delimiter::starter_complete)
            first -= 2;
        if (context == text_context::comment)
            first -= 1;
        while (position < end && state.context == context)
            scan_syntax_to(b, ++position);
        // The closing quote is not part of the string.
        int last = position - (context == text_context::string && state.context != context);
        if (first == last)
            continue;
        Lisp_Object call[] = {function, box_int(std::max(first, start)), box_int(last),
                              context_symbol(context), box_int(depth)};
        gc_protect_array call_guard(call, int(std::size(call)));
        call_lisp_in_buffer(b, int(std::size(call)), call);
        if (!b->live())
            break;
        end = std::min(end, b->zv_char); // the function may have changed the text
        if (position < end)
            scan_syntax_to(b, position);
    }
    return nil;
}

constinit primitive context_primitives[] = {
    {"buffer-syntactic-context", buffer_syntactic_context, required(0)},
    {"buffer-syntactic-context-depth", buffer_syntactic_context_depth, required(0)},
    {"syntactically-sectionize", syntactically_sectionize, required(3)},
};

void register_symbols_font_lock()
{
    define_symbol_globals(symbols);
    define_primitives(context_primitives);
}
