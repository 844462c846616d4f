// The implementation of format.hpp: parses the format into conversions, then writes each in turn.

#include "lisp/format.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/symbols.hpp"
#include "lisp/printer.hpp"
#include "lisp/streams.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>
#include <vector>

constexpr char flag_letters[] = "-+ #0"; // in the order of their bits in format_spec::flags
constexpr int minus_flag = 1, zero_flag = 16;

struct format_spec {
    int argnum = 0; // counted from 1; 0: none
    int min_width = 0;
    int precision = -1;
    int flags = 0;
    bool is_short = false;
    char converter = 0; // '%' for "%%"; 0 for the text after the last conversion
    int text_before = 0, text_before_length = 0;
};

// ---- Parsing

class format_parser {
    const char* text;
    int length, at = 0;

    char look() const
    {
        if (at >= length)
            signal_error_formatted("Premature end of format string");
        if (text[at] & 0x80)
            signal_error_formatted("Non-ASCII character in format converter spec");
        return text[at];
    }

    bool at_digit() const { return look() >= '0' && look() <= '9'; }

    int number()
    {
        constexpr int most_digits = 99;
        int64_t value = 0;
        for (int digits = 0; at_digit(); ++at) {
            if (++digits > most_digits)
                signal_error_formatted("Format converter number too large");
            value = std::min<int64_t>(value * 10 + (text[at] - '0'), most_positive_integer);
        }
        return int(value);
    }

    // Returns N if the text goes on with `N$', else 0.
    int argument_number()
    {
        int start = at, value = number();
        if (at > start && look() == '$' && value >= 1) {
            ++at;
            return value;
        }
        at = start;
        return 0;
    }

    int flags()
    {
        int result = 0;
        for (;; ++at) {
            const char* found = std::strchr(flag_letters, look());
            if (!found || !*found)
                return result;
            result |= 1 << (found - flag_letters);
        }
    }

public:
    format_parser(const char* text, int length) : text(text), length(length) {}

    std::vector<format_spec> parse()
    {
        std::vector<format_spec> specs;
        int previous = 0;
        for (;;) {
            format_spec& spec = specs.emplace_back();
            spec.text_before = at;
            const void* percent = std::memchr(text + at, '%', size_t(length - at));
            at = percent ? int(static_cast<const char*>(percent) - text) : length;
            spec.text_before_length = at - spec.text_before;
            if (!percent)
                return specs;
            ++at;
            if (look() == '%') {
                spec.converter = text[at++];
                continue;
            }
            int argnum = argument_number();
            previous = spec.argnum = argnum ? argnum : previous + 1;
            spec.flags = flags();
            spec.min_width = number();
            if (look() == '.') {
                ++at;
                spec.precision = number();
            }
            if (look() == 'h' || look() == 'l')
                spec.is_short = text[at++] == 'h';
            spec.converter = look();
            if (!spec.converter || !std::strchr("diouxXfeEgGcsS", spec.converter))
                signal_error_formatted("Invalid converter character %c", spec.converter);
            ++at;
        }
    }
};

// ---- Writing one conversion

static void write_fill(lstream* stream, const format_spec& spec, int length)
{
    char fill = spec.flags & zero_flag ? '0' : ' ';
    for (int i = length; i < spec.min_width; ++i)
        stream_put(stream, fill);
}

// Writes only the first SHOWN bytes of TEXT, but pads as if all LENGTH bytes were written.
static void write_padded(lstream* stream, const format_spec& spec, const char* text, int length,
                         int shown)
{
    if (!(spec.flags & minus_flag))
        write_fill(stream, spec, length);
    lstream_write_bytes(stream, text, shown);
    if (spec.flags & minus_flag)
        write_fill(stream, spec, length);
}

static void write_text(lstream* stream, const format_spec& spec, const char* text, int length)
{
    int shown = spec.precision < 0 ? length : std::min(spec.precision, length);
    write_padded(stream, spec, text, length, shown);
}

static void write_character(lstream* stream, const format_spec& spec, int64_t value)
{
    if (value < 0 || value > 255)
        signal_error_formatted("invalid character value %d to %%c spec", value);
    char character = char(value);
    write_padded(stream, spec, &character, 1, 1);
}

static bool is_real_converter(char converter)
{
    return std::strchr("feEgG", converter);
}

static void write_number(lstream* stream, const format_spec& spec, int64_t integer, double real)
{
    std::string conversion = "%";
    for (int i = 0; flag_letters[i]; ++i)
        if (spec.flags & 1 << i)
            conversion += flag_letters[i];
    conversion += "*.*";
    conversion += spec.converter;
    int precision = std::min(spec.precision, 450); // below 0: none

    std::string text(502, 0);
    for (;;) {
        int length = is_real_converter(spec.converter)
                         ? std::snprintf(text.data(), text.size(), conversion.c_str(),
                                         spec.min_width, precision, real)
                         : std::snprintf(text.data(), text.size(), conversion.c_str(),
                                         spec.min_width, precision, int(integer));
        if (size_t(length) < text.size()) {
            lstream_write_bytes(stream, text.data(), length);
            return;
        }
        text.resize(size_t(length) + 1);
    }
}

// ---- Native arguments

static void write_native(lstream* stream, const format_spec& spec, format_arguments arguments)
{
    if (spec.argnum > int(arguments.size()))
        signal_error_formatted("No conversion spec for argument %d", spec.argnum);
    const format_argument& argument = arguments[size_t(spec.argnum - 1)];
    if (spec.converter == 's' || spec.converter == 'S') {
        lisp_assert(argument.kind == format_argument::text);
        const char* text = argument.text_value ? argument.text_value : "(null)";
        write_text(stream, spec, text, int(std::strlen(text)));
        return;
    }
    lisp_assert(argument.kind != format_argument::text);
    bool is_real = argument.kind == format_argument::real;
    double real = is_real ? argument.real_value : double(argument.integer_value);
    int64_t integer = is_real ? int64_t(argument.real_value) : argument.integer_value;
    if (spec.converter == 'c')
        write_character(stream, spec, integer);
    else
        write_number(stream, spec, spec.is_short ? int16_t(integer) : integer, real);
}

// ---- Lisp arguments

static void write_lisp_text(lstream* stream, const format_spec& spec, Lisp_Object argument)
{
    Lisp_Object text = argument;
    if (spec.converter == 's' && is_symbol(argument))
        text = make_pointer(as_symbol(argument).name, lisp_tag::string);
    else if (spec.converter == 'S' || !is_string(argument))
        text = prin1_to_string(argument, spec.converter == 'S' ? nil : t);
    gc_protect guard(text);
    write_text(stream, spec, as_string(text).data, as_string(text).size);
}

static void write_lisp(lstream* stream, const format_spec& spec, int count, Lisp_Object* arguments)
{
    if (spec.argnum < 1 || spec.argnum > count)
        signal_error_formatted("Invalid repositioning argument %d", spec.argnum);
    Lisp_Object argument = arguments[spec.argnum - 1];
    if (spec.converter == 's' || spec.converter == 'S') {
        write_lisp_text(stream, spec, argument);
        return;
    }
    if (!is_integer(argument) && !is_float(argument))
        signal_error_formatted("format specifier %%%c doesn't match argument type", spec.converter);
    double real = is_float(argument) ? float_value(argument) : unbox_int(argument);
    int64_t integer = is_integer(argument) ? unbox_int(argument) : 0;
    if (is_float(argument) && !is_real_converter(spec.converter)) {
        if (!(std::fabs(real) < 2147483648.0))
            signal_condition_noreturn(errors.range_error,
                                      list_of_two(string_from_zstring("truncate"), argument));
        integer = int64_t(real);
    }
    if (spec.converter == 'c')
        write_character(stream, spec, integer);
    else
        write_number(stream, spec, integer, real);
}

// ---- Formatting

template <class Write>
static int run(lstream* stream, const char* format, Lisp_Object format_string,
               const std::vector<format_spec>& specs, Write write)
{
    int start = stream->position;
    for (const format_spec& spec : specs) {
        // Printing the previous argument may have moved the text of a Lisp string.
        const char* text = format_string == nil ? format : as_string(format_string).data;
        lstream_write_bytes(stream, text + spec.text_before, spec.text_before_length);
        if (spec.converter == '%')
            stream_put(stream, '%');
        else if (spec.converter)
            write(spec);
    }
    return stream->position - start;
}

static std::vector<format_spec> parse(const char* format, Lisp_Object format_string, int length)
{
    if (format_string != nil)
        return format_parser(as_string(format_string).data, as_string(format_string).size).parse();
    return format_parser(format, length < 0 ? int(std::strlen(format)) : length).parse();
}

int format_to_stream_va(lstream* stream, const char* format, Lisp_Object format_string, int length,
                        format_arguments arguments)
{
    gc_protect guard(format_string);
    return run(stream, format, format_string, parse(format, format_string, length),
               [&](const format_spec& spec) { write_native(stream, spec, arguments); });
}

int format_to_stream_lisp_args(lstream* stream, const char* format, Lisp_Object format_string,
                               int length, int count, Lisp_Object* arguments)
{
    gc_protect guard(format_string);
    std::vector<format_spec> specs = parse(format, format_string, length);
    int highest = 0;
    for (const format_spec& spec : specs)
        highest = std::max(highest, spec.argnum);
    if (highest > count)
        signal_condition_noreturn(
            errors.wrong_number_of_arguments,
            list_of_three(intern_zstring("format"), box_int(count),
                          format_string != nil ? format_string : string_from_zstring(format)));
    return run(stream, format, format_string, specs,
               [&](const format_spec& spec) { write_lisp(stream, spec, count, arguments); });
}

template <class Write> static Lisp_Object collect(Write write)
{
    Lisp_Object stream = resizing_buffer_stream_open();
    gc_protect guard(stream);
    lstream* record = as<lstream>(stream);
    write(record);
    lstream_flush_pending_output(record);
    Lisp_Object result = string_from_bytes(resizing_buffer_stream_data(record), record->position);
    lstream_release(stream);
    return result;
}

Lisp_Object format_to_lisp_string_va(const char* format, Lisp_Object format_string, int length,
                                     format_arguments arguments)
{
    return collect([&](lstream* stream) {
        format_to_stream_va(stream, format, format_string, length, arguments);
    });
}

Lisp_Object format_to_lisp_string_lisp_args(const char* format, Lisp_Object format_string,
                                            int length, int count, Lisp_Object* arguments)
{
    return collect([&](lstream* stream) {
        format_to_stream_lisp_args(stream, format, format_string, length, count, arguments);
    });
}
