#include "lisp/reader.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/lists.hpp"
#include "core/pure_space.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/value_stack.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/documentation.hpp"
#include "lisp/number_syntax.hpp"
#include "lisp/start_up_steps.hpp"
#include "lisp/streams.hpp"
#include "text/buffer.hpp"
#include "text/marker.hpp"
#include "text/positions.hpp"
#include "text/text.hpp"

#include <cstring>
#include <string>

Lisp_Object current_load_file, pending_doc_references, pending_function_annotation, standard_input;
bool load_force_doc_strings;

static bool bucky_bits_fail;

// How many backquotes are open: of the form `X, and of the old form (` X).
// Commas are special only inside them.
static int backquote_depth, paren_backquote_depth;

static constinit struct {
    symbol_global standard_input{"standard-input"}, read_char{"read-char"}, quote{"quote"},
        function{"function"}, backquote{"backquote"}, fset{"fset"}, old_backquote{"`"}, comma{","},
        comma_at{",@"}, comma_dot{",."}, read_from_minibuffer{"read-from-minibuffer"};
} symbols;

// ---- Characters from sources

int reader_get_char(Lisp_Object source)
{
    if (is<lstream>(source))
        return stream_get(as<lstream>(source));
    if (is<buffer>(source)) {
        buffer* b = as<buffer>(source);
        if (!b->live())
            signal_error_formatted("Reading from killed buffer");
        if (b->point_char >= b->zv_char)
            return -1;
        int character = text_byte(b, b->point_char);
        move_buffer_point(b, b->point_char + 1);
        return character;
    }
    if (is_marker(source)) {
        marker* m = as<marker>(source);
        int position = marker_char_pos(m);
        if (position >= m->owner->zv_char)
            return -1;
        int character = text_byte(m->owner, position);
        set_marker(source, box_int(position + 1), to_lisp<buffer>(m->owner));
        return character;
    }
    Lisp_Object character = call_lisp_0(source);
    return is_integer(character) ? unbox_int(character) : -1;
}

void reader_unget_char(Lisp_Object source, int character)
{
    if (character < 0)
        return;
    if (is<lstream>(source)) {
        lstream_unget_byte(as<lstream>(source), character);
    } else if (is<buffer>(source)) {
        buffer* b = as<buffer>(source);
        move_buffer_point(b, b->point_char - 1);
    } else if (is_marker(source)) {
        marker* m = as<marker>(source);
        set_marker(source, box_int(marker_char_pos(m) - 1), to_lisp<buffer>(m->owner));
    } else {
        call_lisp_1(source, box_int(character));
    }
}

// ---- Errors

[[noreturn]] static void end_of_input(Lisp_Object source)
{
    signal_condition_noreturn(
        errors.end_of_file,
        list_of_one(is<lstream>(source) ? string_from_zstring("internal input stream") : source));
}

// Reads a character inside an object, where the input must not end.
static int character_of_object(Lisp_Object source)
{
    int c = reader_get_char(source);
    if (c < 0)
        end_of_input(source);
    return c;
}

template <class... Data> [[noreturn]] static void bad_syntax(const char* message, Data... data)
{
    Lisp_Object items[] = {string_from_message_text(message), data...};
    signal_condition_noreturn(errors.invalid_read_syntax, list(int(std::size(items)), items));
}

// ---- Close markers: the result of read_one for `)', `]' or a single period

static Lisp_Object close_marker(int character)
{
    return transient_cons(unbound_marker, box_int(character));
}

static bool is_close_marker(Lisp_Object x)
{
    return is_cons(x) && car_of(x) == unbound_marker;
}

static int take_close_marker(Lisp_Object x)
{
    int character = unbox_int(cdr_of(x));
    release_cons(x);
    return character;
}

static Lisp_Object read_one(Lisp_Object source);

Lisp_Object read_object(Lisp_Object source)
{
    Lisp_Object x = read_one(source);
    if (is_close_marker(x)) {
        char text[] = {char(take_close_marker(x)), 0};
        bad_syntax(text);
    }
    return x;
}

static int next_character_past_blanks(Lisp_Object source)
{
    for (;;) {
        quit_check();
        int c = reader_get_char(source);
        if (c == ';') {
            while (c != '\n' && c >= 0) {
                quit_check();
                c = reader_get_char(source);
            }
            continue;
        }
        if (c < 0 || c > ' ')
            return c;
    }
}

// ---- Escapes

static int read_escape_char(Lisp_Object source);

static int read_modified_char(Lisp_Object source)
{
    if (reader_get_char(source) != '-')
        signal_error_formatted("Invalid escape character syntax");
    int c = character_of_object(source);
    return c == '\\' ? read_escape_char(source) : c;
}

static int control_char(int c)
{
    return c == '?' ? 127 : c & ~(32 | 64);
}

static int read_digits(Lisp_Object source, int base, int most)
{
    int value = 0;
    for (; most != 0; --most) {
        int c = reader_get_char(source);
        int digit = c >= '0' && c <= '9'   ? c - '0'
                    : c >= 'a' && c <= 'f' ? c - 'a' + 10
                    : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                           : 99;
        if (digit >= base) {
            reader_unget_char(source, c);
            break;
        }
        value = int(uint32_t(value) * uint32_t(base)) + digit;
    }
    return value;
}

// Returns -1 if the escape represents no character.
static int read_escape_char(Lisp_Object source)
{
    struct row {
        char letter;
        int value;
    };
    constexpr row simple[] = {{'a', 7},  {'b', 8}, {'e', 27}, {'f', 12},  {'n', 10},
                              {'r', 13}, {'t', 9}, {'v', 11}, {'d', 127}, {'\n', -1}};
    constexpr row modifiers[] = {{'S', 1 << 21}, {'H', 1 << 20}, {'A', 1 << 18}, {'s', 1 << 19}};
    check_native_stack(); // this function calls itself for each modifier
    int c = character_of_object(source);
    for (const row& r : simple)
        if (c == r.letter)
            return r.value;
    for (const row& r : modifiers)
        if (c == r.letter) {
            if (bucky_bits_fail)
                signal_error_formatted("Invalid escape character syntax");
            return read_modified_char(source) | r.value;
        }
    switch (c) {
    case 'M':
        return read_modified_char(source) | 128;
    case 'C':
        return control_char(read_modified_char(source));
    case '^':
        c = character_of_object(source);
        return control_char(c == '\\' ? read_escape_char(source) : c);
    case 'x':
        return read_digits(source, 16, -1);
    case '0' ... '7':
        reader_unget_char(source, c);
        return read_digits(source, 8, 3);
    default:
        return c;
    }
}

// ---- Tokens

static bool ends_token(int c)
{
    // A function may return characters above 255, of which strchr() would only see the low byte.
    return c <= ' ' || (c < 256 && std::strchr("\"#'();[]", c));
}

// FIRST is a character already read, or -1. Returns whether there was a backslash.
static bool collect_token(Lisp_Object source, std::string& token, int first)
{
    bool escaped = false;
    int c = first >= 0 ? first : reader_get_char(source);
    for (;; c = reader_get_char(source)) {
        quit_check();
        if (c < 0 || ends_token(c)) {
            reader_unget_char(source, c);
            return escaped;
        }
        if (c == '\\') {
            escaped = true;
            c = reader_get_char(source);
            if (c < 0)
                end_of_input(source);
        }
        token += char(c);
    }
}

static Lisp_Object parse_integer_text(const char* text, int length, int base)
{
    auto fail = [&](const char* message) {
        bad_syntax(message, string_from_bytes(text, length), box_int(base));
    };
    const char *at = text, *end = text + length;
    bool negative = at < end && *at == '-';
    at += at < end && (*at == '-' || *at == '+');
    if (at == end)
        fail("Invalid integer constant in reader");
    int64_t value = 0;
    for (; at < end; ++at) {
        char c = *at;
        int digit = c >= '0' && c <= '9'   ? c - '0'
                    : c >= 'a' && c <= 'z' ? c - 'a' + 10
                    : c >= 'A' && c <= 'Z' ? c - 'A' + 10
                                           : 99;
        if (digit >= base)
            fail("Invalid integer constant in reader");
        value = value * base + digit;
        if (value > int64_t(most_positive_integer) + negative)
            fail("Integer constant overflow in reader");
    }
    return box_int(negative ? -value : value);
}

static bool is_integer_token(const char* text, int* length)
{
    const char* digits = text + (*text == '-' || *text == '+');
    size_t count = std::strspn(digits, "0123456789");
    const char* end = digits + count;
    bool point = *end == '.';
    if (count == 0 || end + point != text + *length)
        return false;
    *length -= point;
    return true;
}

static Lisp_Object new_symbol(const char* text, int length, bool uninterned)
{
    Lisp_Object symbol;
    if (uninterned) {
        symbol = make_symbol(purify_flag ? pure_string_from_bytes(text, length, nil, false)
                                         : string_from_bytes(text, length));
    } else {
        symbol = obarray_lookup(obarray, text, length);
        if (is_integer(symbol))
            symbol = intern(string_from_bytes(text, length), nil);
    }
    if (text[0] == ':')
        set(symbol, symbol);
    return symbol;
}

static Lisp_Object read_symbol_or_number(Lisp_Object source, int first, bool uninterned)
{
    std::string token;
    bool escaped = collect_token(source, token, first);
    const char* text = token.c_str();
    int length = int(token.size());
    if (!escaped && !uninterned) {
        int digits = length;
        if (is_integer_token(text, &digits))
            return parse_integer_text(text, digits, 10);
        if (text_is_float_syntax(text))
            return box_float(text_to_double(text));
    }
    return new_symbol(text, length, uninterned);
}

static Lisp_Object read_based_integer(Lisp_Object source, int base)
{
    std::string token;
    bool escaped = collect_token(source, token, -1);
    return parse_integer_text(token.c_str(), escaped ? 0 : int(token.size()), base);
}

static Lisp_Object read_string(Lisp_Object source)
{
    std::string token;
    // True if the string begins with \ and a newline: then it is documentation. The dumped program contains
    // 0 instead of such a string, and finds the text in the documentation file.
    bool placeholder = false;
    for (;;) {
        quit_check();
        int c = character_of_object(source);
        if (c == '"')
            break;
        if (c == '\\') {
            c = read_escape_char(source);
            if (c == -1) {
                placeholder |= token.empty();
                continue;
            }
        }
        token += char(c);
    }
    if (purify_flag && placeholder && internal_doc_file_name == nil)
        return box_int(0);
    return string_from_bytes(token.data(), int(token.size()));
}

static Lisp_Object read_bit_vector(Lisp_Object source)
{
    std::string token;
    int c;
    while ((c = reader_get_char(source)) == '0' || c == '1')
        token += char(c - '0');
    reader_unget_char(source, c);
    return bit_vector_from_bytes(reinterpret_cast<const unsigned char*>(token.data()),
                                 int(token.size()));
}

// ---- Documentation and code that stay in the file being loaded, as (FILE . POSITION)

static bool is_load_reference(Lisp_Object x)
{
    return is_cons(x) && current_load_file != nil && car_of(x) == current_load_file;
}

// Adapts REFERENCE, (FILE . POSITION), to the dumped program: FILE becomes relative to
// `doc-directory'. Returns 0 instead if the text will be in the documentation file.
static Lisp_Object dumped_reference(Lisp_Object reference)
{
    if (internal_doc_file_name == nil)
        return box_int(0);
    Lisp_Object file = concat_two_strings(string_from_zstring("../lisp/"),
                                          file_name_nondirectory(current_load_file));
    car_of(reference) = file;
    return reference;
}

static void note_references(Lisp_Object list)
{
    if (!purify_flag && !load_force_doc_strings)
        return;
    for (Lisp_Object tail = list; is_cons(tail); tail = cdr_of(tail)) {
        Lisp_Object cell = tail;
        if (is_cons(car_of(tail)) && car_of(car_of(tail)) == symbols.quote &&
            is_cons(cdr_of(car_of(tail))))
            cell = cdr_of(car_of(tail));
        if (!is_load_reference(car_of(cell)))
            continue;
        if (purify_flag)
            car_of(cell) = dumped_reference(car_of(cell));
        else
            pending_doc_references = cons(cell, pending_doc_references);
    }
}

// ---- Lists, vectors and similar forms

static Lisp_Object restore_annotation(Lisp_Object saved)
{
    return pending_function_annotation = saved;
}

static void note_annotation(Lisp_Object head, int count)
{
    if (count != 2 || car_of(head) != symbols.fset)
        return;
    Lisp_Object name = car_of(cdr_of(head));
    if (is_cons(name) && car_of(name) == symbols.quote && is_cons(cdr_of(name)))
        name = car_of(cdr_of(name));
    pending_function_annotation = name;
}

// Reads the last cdr after a period, and the end of the list.
static Lisp_Object read_dotted_tail(Lisp_Object source, int terminator)
{
    Lisp_Object tail = read_object(source);
    gc_protect guard(tail);
    Lisp_Object end = read_one(source);
    if (!is_close_marker(end) || take_close_marker(end) != terminator)
        bad_syntax(". in wrong context");
    return tail;
}

static Lisp_Object read_list_elements(Lisp_Object source, int terminator, bool dotted_allowed,
                                      bool references)
{
    int depth = binding_depth();
    push_unwind_handler(restore_annotation, pending_function_annotation);
    Lisp_Object head = nil;
    Lisp_Object* end = &head;
    gc_protect guard(head);
    for (int count = 1;; ++count) {
        quit_check();
        Lisp_Object element = read_one(source);
        if (is_close_marker(element)) {
            int character = take_close_marker(element);
            if (character == terminator)
                break;
            if (character == '.' && dotted_allowed) {
                *end = read_dotted_tail(source, terminator);
                break;
            }
            if (character == '.')
                bad_syntax(terminator == ']' ? "\".\" in a vector" : ". in wrong context");
            bad_syntax(character == ']' ? "\"]\" in a list" : "\")\" in a vector");
        }
        *end = cons(element, nil);
        end = &cdr_of(*end);
        note_annotation(head, count);
    }
    if (references)
        note_references(head);
    return unwind_to_depth(depth, head);
}

static Lisp_Object read_vector_elements(Lisp_Object source)
{
    Lisp_Object elements = read_list_elements(source, ']', false, false);
    gc_protect guard(elements);
    int count = unbox_int(length(elements));
    Lisp_Object result = new_vector_filled(count, nil);
    for (int i = 0; i < count; ++i) {
        as_vector(result).contents[i] = car_of(elements);
        Lisp_Object next = cdr_of(elements);
        release_cons(elements);
        elements = next;
    }
    return result;
}

static Lisp_Object read_compiled_function(Lisp_Object source)
{
    Lisp_Object elements = read_list_elements(source, ']', false, false);
    gc_protect guard(elements);
    int count = unbox_int(length(elements));
    if (count < 4 || count > 7)
        bad_syntax("#[...] used with wrong number of elements");
    value_stack_scope scope;
    Lisp_Object* arguments = value_stack_take(count);
    bool pending = false;
    for (int i = 0; i < count; ++i, elements = cdr_of(elements)) {
        arguments[i] = car_of(elements);
        if (!is_load_reference(arguments[i]))
            continue;
        if (purify_flag && i == 4)
            arguments[i] = dumped_reference(arguments[i]);
        else
            pending |= purify_flag || load_force_doc_strings;
    }
    Lisp_Object function = make_byte_code(count, arguments);
    if (pending)
        pending_doc_references = cons(function, pending_doc_references);
    return function;
}

// ---- #s(TYPE KEYWORD VALUE ...)

struct structure_keyword {
    Lisp_Object symbol;
    structure_value_validator validate;
};

struct structure_type {
    Lisp_Object symbol;
    structure_validator validate;
    Lisp_Object (*instantiate)(Lisp_Object);
    structure_keyword keywords[8];
    int keyword_count;
};

static structure_type structure_types[16];
static int structure_type_count;

void structure_type_registry_create()
{
    structure_type_count = 0;
}

structure_type* register_structure_type(Lisp_Object type, structure_validator validate,
                                        Lisp_Object (*instantiate)(Lisp_Object))
{
    lisp_assert(structure_type_count < int(std::size(structure_types)));
    structure_type& entry = structure_types[structure_type_count++];
    entry = {type, validate, instantiate, {}, 0};
    register_static_root(&entry.symbol);
    return &entry;
}

void register_structure_keyword(structure_type* type, Lisp_Object keyword,
                                structure_value_validator validate)
{
    lisp_assert(type->keyword_count < int(std::size(type->keywords)));
    structure_keyword& entry = type->keywords[type->keyword_count++];
    entry = {keyword, validate};
    register_static_root(&entry.symbol);
}

static const structure_type& find_structure_type(Lisp_Object symbol)
{
    for (int i = 0; i < structure_type_count; ++i)
        if (structure_types[i].symbol == symbol)
            return structure_types[i];
    bad_syntax("unrecognized structure type", symbol);
}

static void check_structure_value(const structure_type& type, Lisp_Object keyword,
                                  Lisp_Object value)
{
    for (int i = 0; i < type.keyword_count; ++i) {
        if (type.keywords[i].symbol != keyword)
            continue;
        auto validate = type.keywords[i].validate;
        if (validate && !validate(keyword, value, errb_mode::signal))
            bad_syntax("invalid value for structure keyword", keyword, value);
        return;
    }
    bad_syntax("unrecognized structure keyword", keyword);
}

static Lisp_Object read_structure(Lisp_Object source)
{
    int c = reader_get_char(source);
    if (c != '(') {
        reader_unget_char(source, c);
        bad_syntax("#s not followed by paren");
    }
    Lisp_Object whole = read_list_elements(source, ')', false, false);
    gc_protect guard(whole);
    if (whole == nil)
        bad_syntax("structure type not specified");
    if (unbox_int(length(whole)) % 2 == 0)
        bad_syntax("structures must have alternating keyword/value pairs");
    const structure_type& type = find_structure_type(car_of(whole));
    Lisp_Object data = cdr_of(whole), seen = nil;
    gc_protect seen_guard(seen);
    for (Lisp_Object tail = data; tail != nil; tail = cdr_of(cdr_of(tail))) {
        Lisp_Object keyword = car_of(tail);
        if (memq_unchecked(keyword, seen) != nil)
            bad_syntax("structure keyword already seen", keyword);
        seen = cons(keyword, seen);
        check_structure_value(type, keyword, car_of(cdr_of(tail)));
    }
    if (type.validate && !type.validate(whole, errb_mode::signal))
        bad_syntax("invalid structure initializer", whole);
    return type.instantiate(data);
}

// ---- Quoting

static Lisp_Object lower_depth(Lisp_Object which)
{
    --(which == t ? paren_backquote_depth : backquote_depth);
    return nil;
}

static Lisp_Object read_in_backquote(Lisp_Object source, bool in_parentheses)
{
    int depth = binding_depth();
    push_unwind_handler(lower_depth, box_bool(in_parentheses));
    ++(in_parentheses ? paren_backquote_depth : backquote_depth);
    return unwind_to_depth(depth, read_object(source));
}

static Lisp_Object read_quoted(Lisp_Object symbol, Lisp_Object source)
{
    return list_of_two(symbol, read_object(source));
}

static Lisp_Object read_comma(Lisp_Object source)
{
    if (backquote_depth == 0)
        return read_symbol_or_number(source, ',', false);
    int c = reader_get_char(source);
    if (c == '@')
        return read_quoted(symbols.comma_at, source);
    if (c == '.')
        return read_quoted(symbols.comma_dot, source);
    reader_unget_char(source, c);
    return read_quoted(symbols.comma, source);
}

// Reads the forms (` X), (, X) and (,@ X). Returns the unbound marker for any other list.
static Lisp_Object read_old_backquote(Lisp_Object source)
{
    int c = next_character_past_blanks(source);
    Lisp_Object symbol, form;
    if (c == '`') {
        symbol = symbols.old_backquote;
        form = read_in_backquote(source, true);
    } else if (c == ',' && paren_backquote_depth > 0) {
        int next = reader_get_char(source);
        symbol = next == '@' ? symbols.comma_at : symbols.comma;
        if (next != '@')
            reader_unget_char(source, next);
        form = read_object(source);
    } else {
        reader_unget_char(source, c);
        return unbound_marker;
    }
    gc_protect guard(form);
    c = next_character_past_blanks(source);
    if (c != ')') {
        reader_unget_char(source, c);
        bad_syntax("Weird old-backquote syntax");
    }
    return list_of_two(symbol, form);
}

// ---- Any object

static void skip_bytes(Lisp_Object source)
{
    int count = read_digits(source, 10, -1);
    while (count > 0 && reader_get_char(source) >= 0)
        --count;
}

static Lisp_Object read_sharp(Lisp_Object source)
{
    int c = reader_get_char(source);
    switch (c) {
    case '$':
        return current_load_file;
    case '\'':
        return read_quoted(symbols.function, source);
    case '*':
        return read_bit_vector(source);
    case ':':
        return read_symbol_or_number(source, -1, true);
    case '@':
        skip_bytes(source);
        return read_one(source);
    case '[':
        return read_compiled_function(source);
    case 'b':
        return read_based_integer(source, 2);
    case 'o':
        return read_based_integer(source, 8);
    case 'x':
        return read_based_integer(source, 16);
    case 's':
        return read_structure(source);
    case '<':
        reader_unget_char(source, c);
        bad_syntax("Cannot read unreadable object");
    default:
        reader_unget_char(source, c);
        bad_syntax("#");
    }
}

static Lisp_Object read_character(Lisp_Object source)
{
    int c = character_of_object(source);
    return box_int(c == '\\' ? read_escape_char(source) : c);
}

static Lisp_Object read_one(Lisp_Object source)
{
    check_native_stack();
    int c = next_character_past_blanks(source);
    if (c < 0)
        end_of_input(source);
    switch (c) {
    case '(': {
        Lisp_Object old = read_old_backquote(source);
        return old != unbound_marker ? old : read_list_elements(source, ')', true, true);
    }
    case '[':
        return read_vector_elements(source);
    case ')':
    case ']':
        return close_marker(c);
    case '.': {
        int next = reader_get_char(source);
        reader_unget_char(source, next);
        return next >= '0' && next <= '9' ? read_symbol_or_number(source, c, false)
                                          : close_marker(c);
    }
    case '#':
        return read_sharp(source);
    case '\'':
        return read_quoted(symbols.quote, source);
    case '`':
        return list_of_two(symbols.backquote, read_in_backquote(source, false));
    case ',':
        return read_comma(source);
    case '?':
        return read_character(source);
    case '"':
        return read_string(source);
    default:
        return read_symbol_or_number(source, c, false);
    }
}

// ---- Primitives

// (read-from-string STRING &optional START END)
// Read one object from STRING.
// Return (OBJECT . INDEX). The text of OBJECT ends at INDEX in STRING. START and END
// delimit the part of STRING to read.
Lisp_Object read_from_string(Lisp_Object string, Lisp_Object start, Lisp_Object end)
{
    check_string(string);
    int from, to;
    string_range_from_args(string, start == nil ? box_int(0) : start, end, &from, &to,
                           position_nil_is_bound | position_negative_from_end);
    pending_function_annotation = nil;
    Lisp_Object stream = string_stream_open_input(string, from, to - from);
    gc_protect guard(stream);
    Lisp_Object object = read_object(stream);
    int index = from + as<lstream>(stream)->position;
    lstream_release(stream);
    return cons(object, box_int(index));
}

// (read &optional STREAM)
// Read one object from STREAM (default: the value of `standard-input') and return it.
// STREAM is a buffer, a marker, a string, t for input in the minibuffer, or a
// function that returns the next character. If the function is called with a
// character, its next call must return that character again.
static Lisp_Object read(Lisp_Object source)
{
    if (source == nil)
        source = standard_input;
    if (source == t)
        source = symbols.read_char;
    pending_function_annotation = nil;
    if (source == symbols.read_char)
        source = call_lisp_1(symbols.read_from_minibuffer,
                             string_from_message_text("Lisp expression: "));
    return is_string(source) ? car_of(read_from_string(source, nil, nil)) : read_object(source);
}

constinit primitive reader_primitives[] = {
    {"read", read, required(0)},
    {"read-from-string", read_from_string, required(1)},
};

constinit forwarded_variable reader_variables[] = {
    // The default stream for `read'.
    {"standard-input", standard_input},
    // Non-nil means that escapes for alt, hyper, super and shift in characters are errors.
    {"fail-on-bucky-bit-character-escapes", bucky_bits_fail},
};

void startup_reader()
{
    backquote_depth = paren_backquote_depth = 0;
    pending_doc_references = pending_function_annotation = current_load_file = nil;
}

void define_reader_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(reader_primitives);
}

void define_reader_variables()
{
    standard_input = t;
    define_forwarded_variables(reader_variables);
    current_load_file = pending_doc_references = pending_function_annotation = nil;
    for (Lisp_Object* root :
         {&current_load_file, &pending_doc_references, &pending_function_annotation})
        register_static_root(root);
}
