// The search primitives and the cache of compiled patterns.

#include "text/search.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/quit.hpp"
#include "text/case_tables.hpp"
#include "text/literal_search.hpp"
#include "text/marker.hpp"
#include "text/match_data.hpp"
#include "text/regexp.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax.hpp"

#include <algorithm>
#include <string>

static constinit struct {
    symbol_global search_failed{"search-failed"}, invalid_regexp{"invalid-regexp"},
        search{"search"};
} symbols;

static Lisp_Object forward_word_regexp, backward_word_regexp;

enum class match_choice { first, longest };

static std::span<const unsigned char> text_of(Lisp_Object string)
{
    const lisp_string& s = as_string(string);
    return {reinterpret_cast<const unsigned char*>(s.data), size_t(s.size)};
}

static std::string_view characters_of(Lisp_Object string)
{
    return {as_string(string).data, size_t(as_string(string).size)};
}

// ---- Compiled patterns

struct pattern_cache_entry {
    Lisp_Object regexp; // nil: free
    compiled_pattern pattern;
};

constexpr int cache_size = 5;
static pattern_cache_entry pattern_cache[cache_size];
static pattern_cache_entry* most_recent_first[cache_size];

// TRANSLATE is null or the bytes of a case table. The collector may move them, so entries have a copy.
static compiled_pattern* cached_regexp_compile(Lisp_Object regexp, const unsigned char* translate,
                                               match_choice choice,
                                               errb_mode behaviour = errb_mode::signal)
{
    std::span<const unsigned char> text = text_of(regexp);
    bool first_match_only = choice == match_choice::first;
    auto fits = [&](const pattern_cache_entry* entry) {
        return entry->regexp != nil && std::ranges::equal(text_of(entry->regexp), text) &&
               entry->pattern.first_match_only == first_match_only &&
               entry->pattern.ignores_case == (translate != nullptr) &&
               entry->pattern.whole_letters == whole_letters_wanted() &&
               (!translate || std::equal(translate, translate + 256, entry->pattern.translate));
    };
    auto end = most_recent_first + cache_size, found = std::find_if(most_recent_first, end, fits);
    if (found == end) {
        --found;
        pattern_cache_entry& entry = **found;
        entry.regexp = nil;
        entry.pattern.first_match_only = first_match_only;
        entry.pattern.ignores_case = translate != nullptr;
        entry.pattern.whole_letters = whole_letters_wanted();
        for (int byte = 0; byte < 256; ++byte)
            entry.pattern.translate[byte] = translate ? translate[byte] : (unsigned char)byte;
        if (const char* problem = compile_regexp_pattern(text, &entry.pattern)) {
            signal_condition_per_behavior(symbols.invalid_regexp,
                                          list_of_one(string_from_zstring(problem)), symbols.search,
                                          behaviour);
            return nullptr;
        }
        entry.regexp = string_from_bytes(as_string(regexp).data, as_string(regexp).size);
    }
    std::rotate(most_recent_first, found, found + 1);
    return &most_recent_first[0]->pattern;
}

static void set_up_pattern_cache()
{
    for (int i = 0; i < cache_size; ++i) {
        pattern_cache[i].regexp = nil;
        register_static_root(&pattern_cache[i].regexp);
        most_recent_first[i] = &pattern_cache[i];
    }
}

static int without_overflow(int match)
{
    if (match == match_overflow)
        signal_error_formatted("Stack overflow in regexp matcher");
    return match;
}

// ---- Matching at point and in strings

static const unsigned char* downcase_table(const buffer* b)
{
    return b->case_fold_search != nil ? case_bytes(b->case_down_table) : nullptr;
}

static Lisp_Object looking_at_either(Lisp_Object regexp, Lisp_Object buffer, match_choice choice)
{
    check_string(regexp);
    quit_check();
    ::buffer* b = buffer_from_arg(buffer, true);
    compiled_pattern* pattern = cached_regexp_compile(regexp, downcase_table(b), choice);
    searched_text text(b);
    regexp_search search(pattern, text, text.size());
    if (without_overflow(search.match_at(text.point)) == no_match || !b->live())
        return nil;
    store_regexp_match(search.groups(), to_lisp(b), b->begv_char);
    return t;
}

// (looking-at REGEXP &optional BUFFER)
// Return t if the text after point matches REGEXP.
// This changes the match data.
static Lisp_Object looking_at(Lisp_Object regexp, Lisp_Object buffer)
{
    return looking_at_either(regexp, buffer, match_choice::first);
}

// (posix-looking-at REGEXP &optional BUFFER)
// Return t if the text after point matches REGEXP, finding the longest match.
// This changes the match data.
static Lisp_Object posix_looking_at(Lisp_Object regexp, Lisp_Object buffer)
{
    return looking_at_either(regexp, buffer, match_choice::longest);
}

static Lisp_Object string_match_either(Lisp_Object regexp, Lisp_Object string, Lisp_Object start,
                                       Lisp_Object buffer, match_choice choice)
{
    check_string(regexp);
    check_string(string);
    quit_check();
    ::buffer* b = buffer_from_arg(buffer, true);
    int from = 0, size = as_string(string).size;
    if (start != nil) {
        check_integer(start);
        from = unbox_int(start);
        if (from < 0)
            from += size;
        if (from < 0 || from > size)
            signal_args_out_of_range(string, start);
    }
    compiled_pattern* pattern = cached_regexp_compile(regexp, downcase_table(b), choice);
    searched_text text(string, b);
    regexp_search search(pattern, text, text.size());
    int match = without_overflow(search.find(from, text.size()));
    if (match == no_match)
        return nil;
    store_regexp_match(search.groups(), t, 0);
    return box_int(match);
}

// (string-match REGEXP STRING &optional START BUFFER)
// Return the index in STRING where the first match of REGEXP starts, or nil.
// Start the search at index START; a negative one counts from the end. This
// changes the match data. The case table, `case-fold-search' and the syntax
// table are those of BUFFER.
Lisp_Object string_match(Lisp_Object regexp, Lisp_Object string, Lisp_Object start,
                         Lisp_Object buffer)
{
    return string_match_either(regexp, string, start, buffer, match_choice::first);
}

// (posix-string-match REGEXP STRING &optional START BUFFER)
// Return the index in STRING where the first match of REGEXP starts, or nil.
// Unlike `string-match', find the longest match there.
static Lisp_Object posix_string_match(Lisp_Object regexp, Lisp_Object string, Lisp_Object start,
                                      Lisp_Object buffer)
{
    return string_match_either(regexp, string, start, buffer, match_choice::longest);
}

int match_regexp_in_text(Lisp_Object regexp, const char* bytes, Lisp_Object string, int offset,
                         int length, bool fold_case, errb_mode behaviour, bool no_quit)
{
    if (!no_quit)
        quit_check();
    buffer* b = current_buffer_record;
    compiled_pattern* pattern =
        cached_regexp_compile(regexp, fold_case ? case_bytes(b->case_down_table) : nullptr,
                              match_choice::first, behaviour);
    if (!pattern)
        return no_match;
    if (bytes && length < 0)
        length = int(std::strlen(bytes + offset));
    searched_text text =
        bytes ? searched_text(reinterpret_cast<const unsigned char*>(bytes) + offset, length, b)
              : searched_text(string, b, offset, length);
    return regexp_search(pattern, text, text.size(), !no_quit).find(0, text.size());
}

int regexp_match_lisp_string(Lisp_Object regexp, Lisp_Object string)
{
    return match_regexp_in_text(regexp, nullptr, string, 0, -1, false, errb_mode::signal, false);
}

// ---- Searching buffers

// Arguments for searching a buffer. The search functions return the end of the COUNT-th match, or its start if the
// search is backward. They return 0 if there are fewer matches.
struct buffer_search {
    buffer* b;
    int position, bound;
    bool forward;
    int count;

    const unsigned char* translate() const
    {
        return b->case_fold_search != nil ? case_bytes(b->case_canonical_table) : nullptr;
    }
};

static int search_for_regexp(const buffer_search& s, Lisp_Object regexp, match_choice choice)
{
    int position = s.position;
    for (int left = s.count; left > 0; --left) {
        compiled_pattern* pattern = cached_regexp_compile(regexp, s.translate(), choice);
        searched_text text(s.b);
        int start = position - s.b->begv_char, bound = s.bound - s.b->begv_char;
        regexp_search search(pattern, text, s.forward ? bound : start);
        if (without_overflow(search.find(start, bound)) == no_match || !s.b->live())
            return 0;
        match_span match = search.groups()[0];
        position = s.b->begv_char + (s.forward ? match.end : match.start);
        if (left == 1)
            store_regexp_match(search.groups(), to_lisp(s.b), s.b->begv_char);
    }
    return position;
}

// Whether REGEXP is plain text, in which backslashes may quote characters.
static bool is_plain_text(std::span<const unsigned char> regexp)
{
    for (size_t i = 0; i < regexp.size(); ++i) {
        if (std::strchr(".*+?[^$", regexp[i]) && regexp[i])
            return false;
        if (regexp[i] == '\\' && (++i == regexp.size() ||
                                  (regexp[i] && std::strchr("|()`'bB<>wWsS=123456789", regexp[i]))))
            return false;
    }
    return true;
}

static std::vector<unsigned char> without_backslashes(std::span<const unsigned char> regexp)
{
    std::vector<unsigned char> text;
    for (size_t i = 0; i < regexp.size(); ++i) {
        i += regexp[i] == '\\';
        text.push_back(regexp[i]);
    }
    return text;
}

static void append_quoted(std::string& regexp, std::string_view text)
{
    for (char c : text) {
        if (c && std::strchr("$*+.?[\\]^", c))
            regexp += '\\';
        regexp += c;
    }
}

// A regexp for the words of STRING, with any non-word characters between them.
static Lisp_Object word_search_regexp(Lisp_Object string, const buffer* b)
{
    std::string regexp;
    bool in_word = false;
    for (std::string_view rest = characters_of(string); !rest.empty();) {
        std::string_view character = rest;
        char32_t code = take_character(&rest, whole_letters_wanted());
        character.remove_suffix(rest.size());
        bool is_word = syntax_of(b->syntax_table, code).is_word();
        if (is_word && !in_word)
            regexp += regexp.empty() ? "\\b" : "\\W\\W*";
        if (is_word)
            append_quoted(regexp, character);
        in_word = is_word;
    }
    if (!regexp.empty())
        regexp += "\\b";
    return string_from_bytes(regexp.data(), int(regexp.size()));
}

enum class search_kind { text, words, regexp, longest_regexp };

static Lisp_Object quoted(Lisp_Object string)
{
    std::string regexp;
    append_quoted(regexp, characters_of(string));
    return string_from_bytes(regexp.data(), int(regexp.size()));
}

// A plain search compares single bytes, so it cannot ignore the case of letters of several bytes. A regexp search can.
static bool needs_regexp(std::span<const unsigned char> wanted)
{
    constexpr size_t too_long_for_regexp = 4096;
    return whole_letters_wanted() && wanted.size() < too_long_for_regexp &&
           std::ranges::any_of(wanted, [](unsigned char byte) { return byte >= 0x80; });
}

static int run_search(const buffer_search& s, Lisp_Object string, search_kind kind)
{
    if (s.count == 0)
        return s.position;
    if (as_string(string).size == 0) {
        store_match_registers(s.b, s.position, 0);
        return s.position;
    }
    std::span<const unsigned char> text = text_of(string);
    bool is_text = kind == search_kind::text;
    if ((is_text || is_plain_text(text)) && !needs_regexp(text))
        return search_buffer_for_text(s.b, is_text ? text : without_backslashes(text), s.position,
                                      s.bound, s.forward, s.count, s.translate());
    gc_protect guard(string);
    if (is_text)
        string = quoted(string);
    return search_for_regexp(s, string,
                             kind == search_kind::longest_regexp ? match_choice::longest
                                                                 : match_choice::first);
}

static Lisp_Object search_command(Lisp_Object string, Lisp_Object bound, Lisp_Object no_error,
                                  Lisp_Object count, Lisp_Object buffer, int direction,
                                  search_kind kind)
{
    if (count != nil)
        check_integer(count);
    int n = count == nil ? direction : unbox_int(count) * direction;
    ::buffer* b = buffer_from_arg(buffer, true);
    check_string(string);
    int point = b->point_char, limit = n > 0 ? b->zv_char : b->begv_char;
    if (bound != nil) {
        limit = integer_or_position(bound);
        if (n > 0 ? limit < point : limit > point)
            signal_error_formatted("Invalid search bound (wrong side of point)");
        limit = std::clamp(limit, b->begv_char, b->zv_char);
    }

    Lisp_Object wanted = string, searched = to_lisp(b);
    gc_protect guard(wanted, searched);
    if (kind == search_kind::words)
        wanted = word_search_regexp(string, b);
    int position = run_search({b, point, limit, n > 0, std::abs(n)}, wanted, kind);
    if (position == 0 && no_error == nil)
        signal_condition_noreturn(symbols.search_failed, list_of_one(string));
    if (!b->live() || (position == 0 && no_error == t))
        return nil;
    // Lisp code that ran during the search may have shrunk the buffer.
    move_buffer_point(b, std::clamp(position ? position : limit, b->begv_char, b->zv_char));
    return position ? box_int(position) : nil;
}

template <int direction, search_kind kind>
static Lisp_Object search(Lisp_Object pattern, Lisp_Object bound, Lisp_Object no_error,
                          Lisp_Object count, Lisp_Object buffer)
{
    return search_command(pattern, bound, no_error, count, buffer, direction, kind);
}

// (regexp-quote STRING)
// Return a regexp that matches exactly STRING.
static Lisp_Object regexp_quote(Lisp_Object string)
{
    check_string(string);
    return quoted(string);
}

// ---- Start-up

constinit primitive search_primitives[] = {
    {"looking-at", looking_at, required(1)},
    {"posix-looking-at", posix_looking_at, required(1)},
    {"string-match", string_match, required(2)},
    {"posix-string-match", posix_string_match, required(2)},
    // (search-forward STRING &optional BOUND NOERROR COUNT BUFFER)
    // Search forward from point for STRING.
    // Set point to the end of the match, and return that position. The match must
    // not extend beyond BOUND. If there is no match, signal an error; if NOERROR is
    // t, return nil instead; if it is neither nil nor t, also move to the bound.
    // COUNT is the number of the match to find; if negative, search backward.
    // A successful search changes the match data.
    {"search-forward", search<1, search_kind::text>, required(1), interactive("sSearch: ")},
    // (search-backward STRING &optional BOUND NOERROR COUNT BUFFER)
    // Search backward from point for STRING.
    // Set point to the start of the match, and return that position. For the other
    // arguments, see `search-forward'.
    {"search-backward", search<-1, search_kind::text>, required(1),
     interactive("sSearch backward: ")},
    // (word-search-forward STRING &optional BOUND NOERROR COUNT BUFFER)
    // Search forward from point for the words of STRING, with any punctuation between them.
    // Set point to the end of the match, and return that position. For the other
    // arguments, see `search-forward'.
    {"word-search-forward", search<1, search_kind::words>, required(1),
     interactive("sWord search: ")},
    // (word-search-backward STRING &optional BOUND NOERROR COUNT BUFFER)
    // Search backward from point for the words of STRING, with any punctuation between them.
    // Set point to the start of the match, and return that position. For the other
    // arguments, see `search-forward'.
    {"word-search-backward", search<-1, search_kind::words>, required(1),
     interactive("sWord search backward: ")},
    // (re-search-forward REGEXP &optional BOUND NOERROR COUNT BUFFER)
    // Search forward from point for a match of REGEXP.
    // Set point to its end, and return that position. For the other arguments, see
    // `search-forward'.
    {"re-search-forward", search<1, search_kind::regexp>, required(1), interactive("sRE search: ")},
    // (re-search-backward REGEXP &optional BOUND NOERROR COUNT BUFFER)
    // Search backward from point for a match of REGEXP.
    // Find the nearest start of a match that does not extend beyond point. Set point
    // to it, and return that position. For the other arguments, see
    // `search-forward'.
    {"re-search-backward", search<-1, search_kind::regexp>, required(1),
     interactive("sRE search backward: ")},
    // (posix-search-forward REGEXP &optional BOUND NOERROR COUNT BUFFER)
    // Search forward from point for a match of REGEXP, and take the longest one at its position.
    // Set point to its end, and return that position. For the other arguments, see
    // `search-forward'.
    {"posix-search-forward", search<1, search_kind::longest_regexp>, required(1),
     interactive("sPosix search: ")},
    // (posix-search-backward REGEXP &optional BOUND NOERROR COUNT BUFFER)
    // Search backward from point for a match of REGEXP, and take the longest one at its position.
    // Set point to its start, and return that position. For the other arguments, see
    // `search-forward'.
    {"posix-search-backward", search<-1, search_kind::longest_regexp>, required(1),
     interactive("sPosix search backward: ")},
    {"regexp-quote", regexp_quote},
};

constinit forwarded_variable search_variables[] = {
    // A regexp for Lisp code that moves forward over words, or nil.
    // The editor does not use it.
    {"forward-word-regexp", forward_word_regexp},
    // A regexp for Lisp code that moves backward over words, or nil.
    // The editor does not use it.
    {"backward-word-regexp", backward_word_regexp},
};

void register_symbols_search()
{
    define_symbol_globals(symbols);
    define_error_symbol(symbols.search_failed, "Search failed", errors.error);
    define_error_symbol(symbols.invalid_regexp, "Invalid regexp", errors.error);
    define_primitives(search_primitives);
    define_match_data_primitives();
    define_replace_match_primitives();
    define_skip_primitives();
}

void register_variables_search()
{
    set_up_pattern_cache();
    forward_word_regexp = backward_word_regexp = nil;
    define_forwarded_variables(search_variables);
}
