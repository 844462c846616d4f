// Printing Lisp objects (printer.hpp). print_targets.cpp writes the text to its target.

#include "lisp/printer.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/number_syntax.hpp"
#include "lisp/print_targets.hpp"
#include "lisp/start_up_steps.hpp"
#include "lisp/streams.hpp"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdio>
#include <cstring>

constexpr int deepest_nesting = 200;

int print_nesting;
bool print_readably;
static bool print_escape_newlines, print_gensym;
static Lisp_Object float_output_format, print_string_length;
Lisp_Object print_length, print_level;

static constinit struct {
    symbol_global quote{"quote"}, file_error{"file-error"};
} symbols;

// ---- Numbers

// The precision is limited so that every number fits into the buffer of float_to_text.
static bool is_float_format(Lisp_Object x)
{
    if (!is_string(x))
        return false;
    const char* text = as_string(x).data;
    if (std::strncmp(text, "%.", 2) != 0)
        return false;
    int precision = 0;
    const char* digits = text += 2;
    for (; *text >= '0' && *text <= '9' && precision <= 16; ++text)
        precision = precision * 10 + (*text - '0');
    if (text == digits || precision > 16 || !*text || !std::strchr("efgEG", *text) || text[1])
        return false;
    return precision > 0 || *text == 'e' || *text == 'E';
}

void float_to_text(char* buffer, double value)
{
    const char* format =
        is_float_format(float_output_format) ? as_string(float_output_format).data : "%.16g";
    std::snprintf(buffer, 330, format, value);
    char* number = buffer + (*buffer == '-');
    if (number[std::strspn(number, "0123456789")] == 0)
        std::strcat(number, ".0"); // so that it is read back as a float
    if (*number == '.') {
        std::memmove(number + 1, number, std::strlen(number) + 1);
        *number = '0';
    }
}

void print_float(Lisp_Object x, Lisp_Object target, bool)
{
    char text[350];
    float_to_text(text, float_value(x));
    print_c_text(text, target);
}

static void print_integer(int value, Lisp_Object target)
{
    char text[20];
    print_bytes(text, int(std::to_chars(text, text + sizeof text, value).ptr - text), target);
}

// ---- Strings and symbols

static int limited(Lisp_Object limit, int length)
{
    return is_integer(limit) ? std::clamp(unbox_int(limit), 0, length) : length;
}

static void print_string(Lisp_Object x, Lisp_Object target, bool escape)
{
    int length = as_string(x).size, shown = limited(print_string_length, length);
    if (!escape) {
        print_stream_emit(target, nullptr, x, 0, shown);
        if (shown < length)
            print_c_text(" ...", target);
        return;
    }
    print_c_text("\"", target);
    int from = 0;
    for (int i = 0; i < shown; ++i) {
        char c = as_string(x).data[i];
        bool newline = c == '\n' && print_escape_newlines;
        if (c != '"' && c != '\\' && !newline)
            continue;
        print_stream_emit(target, nullptr, x, from, i - from);
        print_c_text(newline ? "\\n" : "\\", target);
        from = newline ? i + 1 : i;
    }
    print_stream_emit(target, nullptr, x, from, shown - from);
    if (shown < length)
        print_c_text(" ...", target);
    print_c_text("\"", target);
}

static bool reads_as_number(const char* name)
{
    if (*name == '.') // print_symbol always puts a backslash before it
        return false;
    const char* digits = name + (*name == '-' || *name == '+');
    size_t count = std::strspn(digits, "0123456789");
    return (count > 0 && digits[count] == 0) || text_is_float_syntax(name);
}

void print_symbol(Lisp_Object x, Lisp_Object target, bool escape)
{
    Lisp_Object name = make_pointer(as_symbol(x).name, lisp_tag::string);
    int length = as_string(name).size;
    if (!escape) {
        print_stream_emit(target, nullptr, name, 0, length);
        return;
    }
    if (print_gensym && obarray_lookup(obarray, as_string(name).data, length) != x)
        print_c_text("#:", target);
    if (reads_as_number(as_string(name).data))
        print_c_text("\\", target);
    int from = 0;
    for (int i = 0; i < length; ++i) {
        unsigned char c = (unsigned char)as_string(name).data[i];
        if (c > ' ' && !std::strchr("\"\\';#(),.`[]?", c))
            continue;
        print_stream_emit(target, nullptr, name, from, i - from);
        print_c_text("\\", target);
        from = i;
    }
    print_stream_emit(target, nullptr, name, from, length - from);
}

// ---- Lists and vectors

static bool too_deep()
{
    return is_integer(print_level) && print_nesting > unbox_int(print_level);
}

static void print_list(Lisp_Object x, Lisp_Object target, bool escape)
{
    if (too_deep()) {
        print_c_text("...", target);
        return;
    }
    if (print_readably && car_of(x) == symbols.quote && is_cons(cdr_of(x)) &&
        cdr_of(cdr_of(x)) == nil) {
        print_c_text("'", target);
        print_object(car_of(cdr_of(x)), target, escape);
        return;
    }
    int limit =
        is_integer(print_length) && print_length != box_int(0) ? unbox_int(print_length) : INT_MAX;
    print_c_text("(", target);
    Lisp_Object slow = x;
    gc_protect guard(x, slow); // the target's code may change the list
    for (int count = 1; is_cons(x); x = cdr_of(x), ++count) {
        if (count > 1)
            print_c_text(" ", target);
        if (count > limit) {
            print_c_text("...", target);
            x = nil;
            break;
        }
        print_object(car_of(x), target, escape);
        if (count % 2 == 0)
            slow = is_cons(cdr_of(slow)) ? cdr_of(slow) : x;
        if (count > 1 && cdr_of(x) == slow && limit == INT_MAX)
            signal_error_formatted("Apparently circular structure being printed");
    }
    if (x != nil) {
        print_c_text(" . ", target);
        print_object(x, target, escape);
    }
    print_c_text(")", target);
}

static void print_vector(Lisp_Object x, Lisp_Object target, bool escape)
{
    if (too_deep()) {
        print_c_text("...", target);
        return;
    }
    int size = as_vector(x).size, shown = limited(print_length, size);
    print_c_text("[", target);
    for (int i = 0; i < shown; ++i) {
        if (i > 0)
            print_c_text(" ", target);
        print_object(as_vector(x).contents[i], target, escape);
    }
    print_c_text(shown < size ? " ...]" : "]", target);
}

// ---- Records

void print_internal_object(Lisp_Object x, Lisp_Object target, bool)
{
    char text[200];
    int length = std::snprintf(text, sizeof text, "#<INTERNAL OBJECT (Tessel bug?) (%s) 0x%x>",
                               x.address<record_head>()->type->type_name, x.word & value_mask);
    print_bytes(text, length, target);
}

void refuse_to_print_readably(const std::string& kind, const lcrecord_head* record)
{
    if (print_readably)
        signal_error_formatted("printing unreadable object #<%s 0x%x>", kind.c_str(),
                               unsigned(record->uid));
}

void print_end_with_id(const lcrecord_head* record, Lisp_Object target, const char* blank)
{
    char text[20];
    print_bytes(text, std::snprintf(text, sizeof text, "%s0x%x>", blank, unsigned(record->uid)),
                target);
}

static void print_record(Lisp_Object x, Lisp_Object target, bool escape)
{
    const record_type* type = x.address<record_head>()->type;
    if (type->print_method) {
        type->print_method(x, target, escape);
        return;
    }
    refuse_to_print_readably(type->type_name, as<lcrecord_head>(x));
    print_c_text("#<", target);
    print_c_text(type->type_name, target);
    print_end_with_id(as<lcrecord_head>(x), target);
}

void print_compiled_function(Lisp_Object x, Lisp_Object target, bool escape)
{
    const compiled_function* f = as<compiled_function>(x);
    print_c_text(print_readably ? "#[" : "#<compiled-function ", target);
    if (!print_readably && f->annotation != nil) {
        print_c_text("(from ", target);
        print_object(f->annotation, target, true);
        print_c_text(") ", target);
    }
    print_object(f->arglist, target, escape);
    print_c_text(" ", target);
    char text[50];
    if (print_readably || !is_string(f->instructions)) {
        print_object(f->instructions, target, escape);
    } else {
        std::snprintf(text, sizeof text, "\"...(%d)\"", as_string(f->instructions).size);
        print_c_text(text, target);
    }
    print_c_text(" ", target);
    print_object(f->constants, target, escape);
    std::snprintf(text, sizeof text, " %d", f->stack_depth);
    print_c_text(text, target);
    if (f->flags.documentationp || f->flags.interactivep) {
        print_c_text(" ", target);
        print_object(compiled_function_doc_string(f), target, escape);
    }
    if (f->flags.interactivep) {
        print_c_text(" ", target);
        print_object(compiled_function_interactive_spec(f), target, escape);
    }
    print_c_text(print_readably ? "]" : ">", target);
}

// ---- Any object

void print_object(Lisp_Object x, Lisp_Object target, bool escape)
{
    quit_check();
    if (gc_in_progress)
        return;
    if (++print_nesting > deepest_nesting)
        signal_error_formatted("Apparently circular structure being printed");
    gc_protect guard(x, target);
    switch (x.tag()) {
    case lisp_tag::integer:
        print_integer(unbox_int(x), target);
        break;
    case lisp_tag::string:
        print_string(x, target, escape);
        break;
    case lisp_tag::cons:
        print_list(x, target, escape);
        break;
    case lisp_tag::vector:
        print_vector(x, target, escape);
        break;
    case lisp_tag::record:
        print_record(x, target, escape);
        break;
    default: {
        char text[150];
        std::snprintf(text, sizeof text, "printing illegal data type #o%03o", unsigned(x.tag()));
        if (print_readably)
            signal_error_formatted("%s", text);
        std::snprintf(text, sizeof text,
                      "#<QUILL BUG: ILLEGAL DATATYPE (#o%3o)"
                      " Save your buffers immediately and please report this bug>",
                      unsigned(x.tag()));
        print_c_text(text, target);
    }
    }
    --print_nesting;
}

// ---- Errors

static void print_error_items(Lisp_Object items, Lisp_Object target, bool escape)
{
    for (const char* separator = ": "; is_cons(items); items = cdr_of(items), separator = ", ") {
        print_c_text(separator, target);
        print_object(car_of(items), target, escape);
    }
}

void print_error_object(Lisp_Object error, Lisp_Object target)
{
    Lisp_Object symbol = is_cons(error) ? car_of(error) : nil;
    Lisp_Object items = is_cons(error) && is_cons(cdr_of(error)) ? cdr_of(error) : nil;
    Lisp_Object message = nil;
    gc_protect guard(items, message);
    bool file_error = false;
    if (symbol == errors.error) {
        message = is_cons(items) ? car_of(items) : nil;
        items = is_cons(items) ? cdr_of(items) : nil;
    } else if (is_symbol(symbol)) {
        message = get(symbol, errors.error_message, nil);
        file_error =
            memq_unchecked(symbols.file_error, get(symbol, errors.error_conditions, nil)) != nil;
        if (file_error && is_cons(items)) {
            message = car_of(items);
            items = cdr_of(items);
        }
    }
    if (is_string(message))
        print_object(message, target, false);
    else
        print_c_text("Peculiar error", target);
    print_error_items(items, target, !file_error);
}

// ---- Primitives

static Lisp_Object restore_nesting(Lisp_Object nesting)
{
    print_nesting = unbox_int(nesting);
    return nil;
}

// Starts a new count of nested objects, because a function that receives printed text can itself print. Returns the
// depth for unwinding.
static int begin_printing()
{
    int depth = binding_depth();
    push_unwind_handler(restore_nesting, box_int(print_nesting));
    print_nesting = 0;
    return depth;
}

// Prints through a separate stream, so that a large object needs only a few writes.
template <class Print> static void print_to(Lisp_Object stream, Print print)
{
    if (gc_in_progress)
        return;
    int depth = begin_printing();
    Lisp_Object target = print_stream_open(resolve_print_target(stream));
    gc_protect guard(target);
    print(target);
    lstream_release(target);
    unwind_to_depth(depth);
}

// (prin1 OBJECT &optional STREAM)
// Print OBJECT in a form that `read' accepts, if it has one.
// Return OBJECT. STREAM (default: the value of `standard-output') is a buffer,
// marker, frame, function that is called with each character, or t for the echo
// area (in batch mode, standard output).
Lisp_Object prin1(Lisp_Object object, Lisp_Object stream)
{
    print_to(stream, [&](Lisp_Object target) { print_object(object, target, true); });
    return object;
}

// (princ OBJECT &optional STREAM)
// Print OBJECT for people: without quotes around strings, and without backslashes.
// Return OBJECT.
Lisp_Object princ(Lisp_Object object, Lisp_Object stream)
{
    print_to(stream, [&](Lisp_Object target) { print_object(object, target, false); });
    return object;
}

// (print OBJECT &optional STREAM)
// Print OBJECT like `prin1', with a newline before and after it.
// Return OBJECT.
Lisp_Object print(Lisp_Object object, Lisp_Object stream)
{
    print_to(stream, [&](Lisp_Object target) {
        print_c_text("\n", target);
        print_object(object, target, true);
        print_c_text("\n", target);
    });
    return object;
}

template <class Print> static Lisp_Object print_into_string(Print print)
{
    int depth = begin_printing();
    Lisp_Object target = resizing_buffer_stream_open();
    gc_protect guard(target);
    print(target);
    lstream* stream = as<lstream>(target);
    lstream_flush_pending_output(stream);
    Lisp_Object result = string_from_bytes(resizing_buffer_stream_data(stream), stream->position);
    lstream_release(target);
    return unwind_to_depth(depth, result);
}

// (prin1-to-string OBJECT &optional NOESCAPE)
// Return the text that `prin1' prints for OBJECT; if NOESCAPE is non-nil, the text that `princ' prints.
Lisp_Object prin1_to_string(Lisp_Object object, Lisp_Object no_escape)
{
    return print_into_string(
        [&](Lisp_Object target) { print_object(object, target, no_escape == nil); });
}

// (error-message-string ERROR)
// Return the message for ERROR, (ERROR-SYMBOL . DATA).
Lisp_Object error_message_string(Lisp_Object error)
{
    return print_into_string([&](Lisp_Object target) { print_error_object(error, target); });
}

constinit primitive printer_primitives[] = {
    {"prin1", prin1, required(1)},
    {"princ", princ, required(1)},
    {"print", print, required(1)},
    {"prin1-to-string", prin1_to_string, required(1)},
    {"error-message-string", error_message_string},
};

constinit forwarded_variable printer_variables[] = {
    // The format for floats: "%." with a precision and one of e, f, g, E and G.
    // The precision is 1 to 16; with e or E, it can also be 0.
    // nil means "%.16g". To read back every float exactly, use "%.16e".
    {"float-output-format", float_output_format},
    // *The maximum number of elements of a list or vector to print; nil means all.
    // For lists, 0 means all, too.
    {"print-length", print_length},
    // The maximum number of characters of a string to print; nil means all.
    {"print-string-length", print_string_length},
    // *The maximum depth of nested lists and vectors to print; nil means all.
    {"print-level", print_level},
    // Non-nil means print newlines in strings as \n.
    {"print-escape-newlines", print_escape_newlines},
    // Non-nil means signal an error for objects that cannot be read back.
    {"print-readably", print_readably},
    // Non-nil means print #: before uninterned symbols.
    {"print-gensym", print_gensym},
};

void register_symbols_print()
{
    define_symbol_globals(symbols);
    define_primitives(printer_primitives);
    define_print_target_primitives();
}

void register_variables_print()
{
    float_output_format = print_length = print_string_length = print_level = nil;
    define_forwarded_variables(printer_variables);
    define_print_target_variables();
}
