// Abbrevs: typed words that are replaced by their expansion.
//
// An abbrev table is an obarray. An abbrev is a symbol in it: its name is the word in lower case, its value
// the expansion, its function a hook to run after expanding, and its property list the number of its uses, or
// nil.

#include "text/abbrev.hpp"

#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/case_tables.hpp"
#include "text/changes.hpp"
#include "text/excursions.hpp"
#include "text/insertion.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax.hpp"
#include "text/undo.hpp"

#include <algorithm>

static Lisp_Object global_abbrev_table, last_abbrev, last_abbrev_text, abbrev_start_location,
    abbrev_start_location_buffer, pre_abbrev_expand_hook;
static int last_abbrev_location;
static bool abbrev_all_caps;

static constinit struct {
    symbol_global pre_abbrev_expand_hook{"pre-abbrev-expand-hook"},
        executing_kbd_macro{"executing-kbd-macro"}, whole_letters{"whole-letters"};
} symbols;

// Returns `abbrev-start-location', or 0 if it was not set for B, and resets it. If there is a dash at this
// position, deletes it: it only separates the abbrev from a prefix.
static int take_start_location(buffer* b)
{
    Lisp_Object location = abbrev_start_location;
    abbrev_start_location = nil;
    if (location == nil || abbrev_start_location_buffer != to_lisp(b))
        return 0;
    int start = buffer_pos_from_arg(b, location, position_clamp);
    if (start < b->zv_char && text_byte(b, start) == '-')
        delete_text_range(b, start, start + 1, 0);
    return start;
}

static Lisp_Object expansion_in(Lisp_Object table, Lisp_Object name)
{
    Lisp_Object symbol = is_vector(table) ? intern_soft(name, table) : nil;
    if (symbol == nil || as_symbol(symbol).value == nil ||
        as_symbol(symbol).value == unbound_marker)
        return nil;
    return symbol;
}

// Whether there is more than one word between START and point.
static bool has_several_words(buffer* b, int start)
{
    return scan_word_position(b, b->point_char, -1) > scan_word_position(b, start, 1);
}

// Applies the case of WORD to the expansion between START and point.
static void carry_case_over(buffer* b, Lisp_Object word, int start)
{
    start = std::min(start, b->point_char);
    bool some_upper = false, some_lower = false;
    std::string_view rest(as_string(word).data, size_t(as_string(word).size));
    while (!rest.empty()) {
        char32_t code = take_character(&rest, has_letters());
        some_upper |= is_upper_case(b, code);
        some_lower |= is_lower_case(b, code);
    }
    if (!some_upper)
        return;
    Lisp_Object from = box_int(start), to = box_int(b->point_char);
    if (some_lower) {
        if (int end = scan_word_position(b, start, 1))
            upcase_initials_region(from, box_int(std::min(end, b->point_char)), to_lisp(b));
    } else if (!abbrev_all_caps && has_several_words(b, start)) {
        upcase_initials_region(from, to, to_lisp(b));
    } else {
        upcase_region(from, to, to_lisp(b));
    }
}

struct word_before_point {
    int start, end;
    Lisp_Object text;
    Lisp_Object abbrev; // nil: there is none
};

static word_before_point find_abbrev(buffer* b)
{
    word_before_point word{take_start_location(b), 0, nil, nil};
    if (!word.start)
        word.start = scan_word_position(b, b->point_char, -1);
    if (word.start)
        word.end = std::min(scan_word_position(b, word.start, 1), b->point_char);
    if (word.end <= word.start)
        return word;
    Lisp_Object buffer = to_lisp(b);
    gc_protect guard(buffer, word.text);
    int changes = b->text->modify_count;
    word.text = buffer_range_to_string(b, word.start, word.end - word.start);
    // Copying the text may have run extents' functions, which can change the buffer.
    if (!b->live() || b->text->modify_count != changes || word.start < b->begv_char ||
        word.end > b->zv_char)
        return word;
    int depth = binding_depth();
    bind_dynamically(symbols.whole_letters, t);
    Lisp_Object name = unwind_to_depth(depth, downcase(word.text, buffer));
    word.abbrev = expansion_in(b->abbrev_table, name);
    if (word.abbrev == nil)
        word.abbrev = expansion_in(global_abbrev_table, name);
    return word;
}

static void replace_by_expansion(buffer* b, word_before_point word)
{
    Lisp_Object buffer = to_lisp(b);
    gc_protect guard(buffer, word.text, word.abbrev);
    int distance = b->point_char - word.end;
    if (!noninteractive && symbol_value_or_nil(symbols.executing_kbd_macro) == nil &&
        !minibuffer_is_selected())
        undo_boundary(); // so that the expansion can be undone alone
    move_buffer_point(b, word.start);
    last_abbrev_text = word.text;
    delete_text_range(b, word.start, word.end, 0);
    last_abbrev = word.abbrev;
    last_abbrev_location = word.start;
    lisp_symbol& abbrev = as_symbol(word.abbrev);
    if (is_integer(abbrev.plist))
        abbrev.plist = box_int(unbox_int(abbrev.plist) + 1);
    insert_char_or_string(b, abbrev.value);
    // Change hooks may have killed the buffer.
    if (b->live())
        carry_case_over(b, word.text, word.start);
    if (b->live())
        goto_char(box_int(b->point_char + distance), buffer);
}

// (expand-abbrev)
// Replace the abbrev before point with its expansion.
// Return t if the text changed.
static Lisp_Object expand_abbrev()
{
    buffer* b = current_buffer_record;
    int changes = b->text->modify_count;
    run_hook_symbol(symbols.pre_abbrev_expand_hook);
    b = current_buffer_record;
    Lisp_Object hook_worked = box_bool(b->text->modify_count != changes);

    word_before_point word = find_abbrev(b);
    if (word.abbrev == nil)
        return hook_worked;
    gc_protect guard(word.abbrev);
    check_string(as_symbol(word.abbrev).value);
    replace_by_expansion(b, word);
    Lisp_Object hook = as_symbol(word.abbrev).function;
    if (hook != nil && hook != unbound_marker)
        call_lisp_0(hook);
    return t;
}

// Whether point is after a word, or after a word and signs outside ASCII, such as a long dash. Typing such a sign
// does not expand the abbrev before it, so the next key that ends a word must do that.
static bool is_after_word(buffer* b)
{
    int point = b->point_char;
    if (point == b->begv_char ||
        !syntax_of(b->syntax_table, (unsigned char)text_byte(b, point - 1)).is_word())
        return false;
    int start = scan_word_position(b, point, -1), end = start ? scan_word_position(b, start, 1) : 0;
    while (end && end < point && text_byte(b, end) >= 0x80)
        ++end;
    return end >= point;
}

// (expand-typed-abbrev)
// Replace the abbrev that ends at point with its expansion, if `abbrev-mode' is on.
// This is for keys that end a word. Return t if the text changed.
Lisp_Object expand_typed_abbrev()
{
    buffer* b = current_buffer_record;
    return b->abbrev_mode != nil && is_after_word(b) ? expand_abbrev() : nil;
}

constinit primitive abbrev_primitives[] = {
    {"expand-abbrev", expand_abbrev, interactive("")},
    {"expand-typed-abbrev", expand_typed_abbrev},
};

constinit forwarded_variable abbrev_variables[] = {
    // The abbrevs for all buffers; those in `local-abbrev-table' have precedence.
    {"global-abbrev-table", global_abbrev_table},
    // The symbol of the last expanded abbrev.
    {"last-abbrev", last_abbrev},
    // The word that the last expansion replaced.
    {"last-abbrev-text", last_abbrev_text},
    // The position where the last expansion starts.
    {"last-abbrev-location", last_abbrev_location},
    // The position where the next abbrev to expand starts, or nil for the word before point.
    // Expanding an abbrev sets this to nil.
    {"abbrev-start-location", abbrev_start_location},
    // The buffer to which `abbrev-start-location' applies.
    {"abbrev-start-location-buffer", abbrev_start_location_buffer},
    // *Non-nil means that abbrevs in capitals expand to capitals even if the expansion has several words.
    {"abbrev-all-caps", abbrev_all_caps},
    // Functions to call before searching for an abbrev.
    {"pre-abbrev-expand-hook", pre_abbrev_expand_hook},
};

void register_symbols_abbrev()
{
    define_symbol_globals(symbols);
    define_primitives(abbrev_primitives);
}

void register_variables_abbrev()
{
    global_abbrev_table = last_abbrev = last_abbrev_text = abbrev_start_location =
        abbrev_start_location_buffer = pre_abbrev_expand_hook = nil;
    last_abbrev_location = 0;
    abbrev_all_caps = false;
    define_forwarded_variables(abbrev_variables);
}
