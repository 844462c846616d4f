#include "text/syntax.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "text/buffer.hpp"
#include "text/characters.hpp"
#include "text/scan_runs.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <cctype>

Lisp_Object standard_syntax_table;

static bool words_include_escapes;

static constinit struct {
    symbol_global syntax_table_p{"syntax-table-p"};
} symbols;

int syntax_class_of_designator(unsigned char designator)
{
    if (designator == '-')
        designator = ' ';
    if (designator == 'W')
        designator = 'w';
    const char* found = designator ? std::strchr(syntax_designators, designator) : nullptr;
    return found ? int(found - syntax_designators) : -1;
}

bool is_inside_number(buffer* b, int position)
{
    auto belongs = [](unsigned char c) { return std::isalnum(c) || c == '\'' || c == '.'; };
    constexpr int longest = 100;
    int start = position, limit = std::max(b->begv_char, position - longest);
    while (start > limit && belongs((unsigned char)text_byte(b, start - 1)))
        --start;
    // A digit after a backslash, as in '\0', is an escape and begins no number.
    return start < position && std::isdigit((unsigned char)text_byte(b, start)) &&
           !(start > b->begv_char && text_byte(b, start - 1) == '\\');
}

// ---- Tables

static bool is_syntax_table(Lisp_Object x)
{
    return is_vector(x) && as_vector(x).size == 256;
}

static Lisp_Object syntax_table_argument(Lisp_Object table, Lisp_Object default_table)
{
    if (table == nil)
        table = default_table;
    while (!is_syntax_table(table))
        table = signal_wrong_type_continuable(symbols.syntax_table_p, table);
    return table;
}

// (syntax-table-p OBJECT)
// Return t if OBJECT is a vector of 256 elements, like a syntax table.
static Lisp_Object syntax_table_p(Lisp_Object object)
{
    return box_bool(is_syntax_table(object));
}

// (syntax-table &optional BUFFER)
// Return the syntax table of BUFFER.
static Lisp_Object syntax_table(Lisp_Object buffer)
{
    return buffer_from_arg(buffer, true)->syntax_table;
}

// (standard-syntax-table)
// Return the syntax table for new buffers.
static Lisp_Object get_standard_syntax_table()
{
    return standard_syntax_table;
}

// (copy-syntax-table &optional TABLE)
// Return a copy of TABLE, or of the standard syntax table.
static Lisp_Object copy_syntax_table(Lisp_Object table)
{
    return copy_sequence(syntax_table_argument(table, standard_syntax_table));
}

// (set-syntax-table TABLE &optional BUFFER)
// Make TABLE the syntax table of BUFFER.
// Return TABLE.
static Lisp_Object set_syntax_table(Lisp_Object table, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    return b->syntax_table = syntax_table_argument(table, nil);
}

// (syntax-designator-chars)
// Return a string of the characters that represent the syntax classes, in order.
static Lisp_Object syntax_designator_chars()
{
    return string_from_zstring(syntax_designators);
}

static syntax_entry entry_from_args(Lisp_Object character, Lisp_Object table)
{
    character = character_argument(character);
    return syntax_of(syntax_table_argument(table, current_buffer_record->syntax_table),
                     character_byte(character));
}

// (char-syntax CHAR &optional TABLE)
// Return the character that represents the syntax class of CHAR in TABLE.
// The default for TABLE is the current buffer's syntax table.
static Lisp_Object char_syntax(Lisp_Object character, Lisp_Object table)
{
    return box_char(syntax_designators[int(entry_from_args(character, table).kind())]);
}

// (matching-paren CHAR &optional TABLE)
// Return the character that matches the parenthesis or string quote CHAR, or nil.
static Lisp_Object matching_paren(Lisp_Object character, Lisp_Object table)
{
    syntax_entry entry = entry_from_args(character, table);
    bool pairs = entry.kind() == syntax_class::open || entry.kind() == syntax_class::close ||
                 entry.kind() == syntax_class::string;
    return pairs && entry.match() ? box_char(entry.match()) : nil;
}

// ---- Words

namespace {
struct passed_letter {
    char32_t code;
    int beyond; // the position after it, in the direction of motion
};
} // namespace

static passed_letter next_letter(const buffer* b, int from, bool forward)
{
    int start = forward ? from : letter_beginning(b, from - 1, true);
    auto [bytes, code] = character_in(b, start);
    return {code, forward ? start + bytes : start};
}

// Asynchronous Lisp can run in a quit check, so every step reads the buffer's limits again.
static int step_over_letters(buffer* b, int from, bool forward, bool until_word)
{
    quit_check();
    from = std::clamp(from, b->begv_char, std::max(b->begv_char, b->zv_char));
    const int limit = forward ? b->zv_char : b->begv_char;
    const Lisp_Object table = b->syntax_table;
    auto is_end = [until_word](syntax_entry entry) {
        return (entry.is_word() || (words_include_escapes && entry.is_quote())) == until_word;
    };
    // The search for a byte stops at each letter of several bytes. The loop below examines that letter.
    const int byte_end = has_letters() ? 0x80 : 0x100;
    auto stops = [=](unsigned char byte) {
        return byte >= byte_end || is_end(syntax_of(table, byte));
    };
    for (;;) {
        from = forward ? first_with(b, from, limit, stops) : after_last_with(b, limit, from, stops);
        if (from == limit || text_byte(b, forward ? from : from - 1) < byte_end)
            return from;
        auto [code, beyond] = next_letter(b, from, forward);
        bool is_within_word = !until_word && code == apostrophe && beyond != limit &&
                              syntax_of(table, next_letter(b, beyond, forward).code).is_word();
        if (is_end(syntax_of(table, code)) && !is_within_word)
            return from;
        from = beyond;
    }
}

int scan_word_position(buffer* b, int from, int count)
{
    bool forward = count > 0;
    for (int left = std::abs(count); left > 0; --left) {
        from = step_over_letters(b, from, forward, true);
        if (from == (forward ? b->zv_char : b->begv_char))
            return 0;
        from = step_over_letters(b, from, forward, false);
    }
    return from;
}

// (forward-word COUNT &optional BUFFER)
// Move point forward over COUNT words, or backward over -COUNT.
// Return t. If there are fewer words, move to the limit of the accessible region and return nil.
static Lisp_Object forward_word(Lisp_Object count, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    check_integer(count);
    int position = scan_word_position(b, b->point_char, unbox_int(count));
    if (position) {
        move_buffer_point(b, position);
        return t;
    }
    move_buffer_point(b, unbox_int(count) > 0 ? b->zv_char : b->begv_char);
    return nil;
}

// ---- Start-up

constinit primitive syntax_primitives[] = {
    {"syntax-table-p", syntax_table_p},
    {"syntax-table", syntax_table, required(0)},
    {"standard-syntax-table", get_standard_syntax_table},
    {"copy-syntax-table", copy_syntax_table, required(0)},
    {"set-syntax-table", set_syntax_table, required(1)},
    {"syntax-designator-chars", syntax_designator_chars},
    {"char-syntax", char_syntax, required(1)},
    {"matching-paren", matching_paren, required(1)},
    {"forward-word", forward_word, required(1), interactive("_p")},
};

constinit forwarded_variable syntax_variables[] = {
    // *Non-nil means that escape characters are parts of words for word motion.
    {"words-include-escapes", words_include_escapes},
};

void register_symbols_syntax()
{
    define_symbol_globals(symbols);
    define_primitives(syntax_primitives);
    define_comment_primitives();
    define_expression_primitives();
    define_parse_primitives();
}

void register_variables_syntax()
{
    standard_syntax_table = nil;
    register_static_root(&standard_syntax_table);
    words_include_escapes = false;
    define_forwarded_variables(syntax_variables);
    define_expression_variables();
}

void late_setup_syntax()
{
    standard_syntax_table = new_vector_filled(256, box_int(0));
    Lisp_Object* entries = as_vector(standard_syntax_table).contents;
    auto set = [entries](const char* characters, syntax_class kind, unsigned char match = 0) {
        for (; *characters; ++characters)
            entries[(unsigned char)*characters] = box_int(int(kind) | match << 8);
    };
    set("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789$%", syntax_class::word);
    set("(", syntax_class::open, ')');
    set(")", syntax_class::close, '(');
    set("[", syntax_class::open, ']');
    set("]", syntax_class::close, '[');
    set("{", syntax_class::open, '}');
    set("}", syntax_class::close, '{');
    set("\"", syntax_class::string);
    set("\\", syntax_class::escape);
    set("_-+*/&|<>=", syntax_class::symbol);
    set(".,;:?!#@~^'`", syntax_class::punctuation);
}
