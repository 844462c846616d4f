// Directives that put bytes into the current section.
#include "directives.hpp"
#include "fixups.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "object_file.hpp"
#include "options.hpp"
#include "scrubber.hpp"
#include "sections.hpp"

#include <algorithm>
#include <bit>
#include <cctype>
#include <climits>

static void data_expression(expressionS* value, int size)
{
    char* start = input_line_pointer;
    expression(value);
    bool fits = value->X_add_number >= -32768 && value->X_add_number <= 65535;
    if (size != 2 || value->X_op != O_constant || fits)
        return;
    // The number does not fit into 2 bytes. If it is the distance between two labels, return the
    // labels instead. The comment on broken_word says what the assembler does with them.
    input_line_pointer = start;
    expressionS distance;
    expression_of_distances(&distance);
    if (distance.X_op == O_subtract)
        *value = distance;
}

static void cons_worker(int size, bool rva)
{
    if (is_it_end_of_statement()) {
        demand_empty_rest_of_line();
        return;
    }
    int count = 0;
    do {
        expressionS value;
        data_expression(&value, size);
        md_data_specifier(&value);
        if (rva) {
            if (value.X_op != O_symbol)
                koda_fatal("rva without symbol");
            value.X_op = O_symbol_rva;
        }
        emit_expr(&value, size);
        ++count;
    } while (*input_line_pointer++ == ',');
    --input_line_pointer;
    if (flag_mri && size == 1 && count % 2 != 0)
        mri_pending_align = true;
    demand_empty_rest_of_line();
}

void cons(int size)
{
    cons_worker(size, false);
}

void s_rva(int size)
{
    cons_worker(size, true);
}

void warn_if_truncated(offsetT number, int size)
{
    if (size >= 4)
        return;
    uint32_t above = ~0u << (8 * size);
    uint32_t sign = 1u << (8 * size - 1);
    if ((number & above) && (number & (above | sign)) != (above | sign))
        koda_warn("Value 0x%lx truncated to 0x%lx.", long(uint32_t(number)),
                  long(uint32_t(number) & ~above));
}

static void store_constant(char* bytes, const expressionS& value, int size)
{
    offsetT number = value.X_add_number;
    if (size >= 4) {
        number_to_chars_littleendian(bytes, number, 4);
        bool negative = value.X_negative || (!value.X_unsigned && number < 0);
        std::fill(bytes + 4, bytes + size, negative ? '\xff' : '\0');
        return;
    }
    warn_if_truncated(number, size);
    number_to_chars_littleendian(bytes, number, size);
}

// Emits COUNT littlenums of generic_bignum, extended to SIZE bytes with PADDING.
static void emit_bignum(int count, unsigned char padding, int size)
{
    char* bytes = frag_more(size);
    if (count * 2 > size) {
        koda_warn("Bignum truncated to %d bytes", size);
        count = (size + 1) / 2;
    }
    for (int i = 0; i < size; ++i)
        bytes[i] =
            i / 2 < count ? char(generic_bignum[size_t(i / 2)] >> (i % 2 * 8)) : char(padding);
}

static void negate_bignum(int count)
{
    uint32_t carry = 1;
    for (int i = 0; i < count; ++i) {
        carry += LITTLENUM_TYPE(~generic_bignum[size_t(i)]);
        generic_bignum[size_t(i)] = LITTLENUM_TYPE(carry);
        carry >>= LITTLENUM_NUMBER_OF_BITS;
    }
}

static int relocation_for(int size)
{
    switch (size) {
    case 1:
        return BFD_RELOC_8;
    case 2:
        return BFD_RELOC_16;
    case 4:
        return BFD_RELOC_32;
    case 8:
        return BFD_RELOC_64;
    }
    koda_bad("unsupported BFD relocation size %u", unsigned(size));
    return BFD_RELOC_32;
}

void emit_expr(expressionS* value, int size)
{
    if (now_seg == absolute_section) {
        if (value->X_op != O_constant || value->X_add_number != 0)
            koda_bad("attempt to store value in absolute section");
        abs_section_offset += unsigned(size);
        return;
    }
    if (value->X_op == O_uminus && value->X_add_number == 0) {
        const expressionS& operand = value->X_add_symbol->sy_value;
        if (operand.X_op == O_big && operand.X_add_number > 0) {
            negate_bignum(operand.X_add_number);
            emit_bignum(operand.X_add_number, 0xff, size);
            return;
        }
    }

    switch (value->X_op) {
    case O_illegal:
    case O_absent:
        koda_warn("zero assumed for missing expression");
        set_constant(value, 0);
        break;
    case O_big:
        if (value->X_add_number > 0) {
            emit_bignum(value->X_add_number, 0, size);
            return;
        }
        koda_bad("floating point number invalid; zero assumed");
        set_constant(value, 0);
        break;
    case O_register:
        koda_warn("register value used as expression");
        value->X_op = O_constant;
        break;
    default:
        break;
    }
    if (value->X_op == O_constant) {
        store_constant(frag_more(size), *value, size);
        return;
    }

    char* bytes = frag_more(size);
    memset(bytes, 0, size_t(size));
    if (size == 2 && value->X_op == O_subtract)
        queue_broken_word(bytes, *value);
    else
        fix_new_exp(frag_now, int(bytes - frag_now->fr_literal), size, value, false,
                    relocation_for(size));
}

// Reads a float written as hexadecimal digits, most significant byte first. Returns its length, or
// -1 after an error or a warning.
static int hex_float(int type, char* bytes)
{
    int length;
    switch (type | 0x20) {
    case 'd':
    case 'r':
        length = 8;
        break;
    case 'f':
    case 's':
        length = 4;
        break;
    case 'x':
    case 'p':
        length = 12;
        break;
    default:
        koda_bad("Unknown floating type type '%c'", type);
        return -1;
    }
    auto next_digit = [] {
        while (*input_line_pointer == '_')
            ++input_line_pointer;
        unsigned digit = digit_value(*input_line_pointer);
        input_line_pointer += digit < 16;
        return digit;
    };
    memset(bytes, 0, size_t(length));
    int at = length;
    for (unsigned high; (high = next_digit()) < 16;) {
        unsigned low = next_digit();
        if (at == 0) {
            koda_warn("Floating point constant too large");
            return -1;
        }
        bytes[--at] = char(high * 16 + (low < 16 ? low : 0));
    }
    return length;
}

constexpr int longest_float = 12;

// Reads a decimal float, or a hexadecimal one after ':', into BYTES. Returns the number of bytes,
// or -1 after a message.
static int read_float(int type, char* bytes)
{
    skip_blank();
    // Skip a prefix such as 0f. Its letter need not match the type.
    char letter = input_line_pointer[1] | 0x20;
    if (input_line_pointer[0] == '0' && letter >= 'a' && letter <= 'z')
        input_line_pointer += 2;
    if (*input_line_pointer == ':') {
        ++input_line_pointer;
        return hex_float(type, bytes);
    }
    int length;
    if (const char* error = md_atof(type, bytes, &length)) {
        koda_bad("Bad floating literal: %s", error);
        return -1;
    }
    return length;
}

void float_cons(int type)
{
    if (is_it_end_of_statement()) {
        demand_empty_rest_of_line();
        return;
    }
    do {
        char bytes[longest_float];
        int length = read_float(type, bytes);
        if (length < 0) {
            ignore_rest_of_line();
            return;
        }
        memcpy(frag_more(length), bytes, size_t(length));
    } while (skip_comma());
    demand_empty_rest_of_line();
}

// Reports an error and returns false if REPEAT * SIZE bytes are too many.
static bool fits_into_section(const char* directive, int64_t repeat, int size)
{
    if (repeat * size <= INT_MAX)
        return true;
    koda_bad("%s repeat count is too large", directive);
    return false;
}

void s_float_space(int type)
{
    offsetT count = get_absolute_expression();
    if (!skip_comma()) {
        koda_bad("missing value");
        ignore_rest_of_line();
        return;
    }
    char bytes[longest_float];
    int length = read_float(type, bytes);
    if (length < 0) {
        ignore_rest_of_line();
        return;
    }
    if (count > 0 && fits_into_section(".space", count, length))
        memcpy(frag_var(rs_fill, length, length, 0, nullptr, count, nullptr), bytes,
               size_t(length));
    demand_empty_rest_of_line();
}

constexpr int end_of_string = 256;

// Continues a string on the next line, which may be in another buffer.
static void pass_end_of_line()
{
    bump_line_counters();
    while (buffer_limit && input_line_pointer >= buffer_limit) // a buffer can be empty
        read_next_buffer();
}

// Reads the code of a character: up to LENGTH digits, each less than LIMIT.
static int numbered_character(int length, unsigned radix, unsigned limit)
{
    unsigned number = 0;
    for (unsigned digit; length-- > 0 && (digit = digit_value(*input_line_pointer)) < limit;
         ++input_line_pointer)
        number = (number * radix + digit) & 0xff;
    return int(number);
}

int next_char_of_string()
{
    if (!buffer_limit)
        return end_of_string;
    auto c = static_cast<unsigned char>(*input_line_pointer++);
    if (c == '"')
        return end_of_string;
    if (c == '\n') {
        koda_warn("Unterminated string: Newline inserted.");
        pass_end_of_line();
        return c;
    }
    if (c != '\\')
        return c;

    c = static_cast<unsigned char>(*input_line_pointer++);
    if (int control = escaped_control(c); control >= 0)
        return control;
    if (c == '\n') {
        pass_end_of_line();
        return c;
    }
    if (c == 'x' || c == 'X')
        return numbered_character(INT_MAX, 16, 16);
    if (c >= '0' && c <= '9') {
        --input_line_pointer;
        return numbered_character(3, 8, 10); // octal, but 8 and 9 are accepted
    }
    if (isalpha(c))
        koda_warn("unknown escape in a string");
    return c;
}

// Emits a string whose opening quote has been read. Text without escapes is copied as a whole.
static void emit_string()
{
    for (;;) {
        const char* p = input_line_pointer;
        while (*p != '"' && *p != '\\' && *p != '\n' && p < buffer_limit)
            ++p;
        auto length = int(p - input_line_pointer);
        if (length > 0)
            memcpy(frag_more(length), input_line_pointer, size_t(length));
        input_line_pointer += length;
        int c = next_char_of_string();
        if (c == end_of_string)
            return;
        frag_append_1_char(c);
    }
}

void stringer(int zero)
{
    skip_blank();
    for (;;) {
        char c = *input_line_pointer;
        if (c != '"' && c != ',' && c != '<')
            break;
        ++input_line_pointer;
        if (c == '"') {
            emit_string();
            if (zero)
                frag_append_1_char(0);
        } else if (c == '<') {
            frag_append_1_char(get_single_number());
            if (*input_line_pointer == '>')
                ++input_line_pointer;
            else
                koda_bad("Expected <nn>");
        }
        skip_blank();
    }
    demand_empty_rest_of_line();
}

static void space_of_known_size(offsetT repeat, int fill)
{
    if (repeat <= 0) {
        if (!flag_mri || repeat < 0)
            koda_warn(".space repeat count is %s, ignored", repeat ? "negative" : "zero");
        return;
    }
    if (now_seg == absolute_section)
        abs_section_offset += unsigned(repeat);
    else if (mri_common_symbol)
        S_SET_VALUE(mri_common_symbol, S_GET_VALUE(mri_common_symbol) + repeat);
    else
        *frag_var(rs_fill, 1, 1, 0, nullptr, repeat, nullptr) = char(fill);
}

// Reserves COUNT * SIZE bytes, where COUNT depends on symbols without a value yet.
static void space_of_unknown_size(expressionS count, int size, int fill)
{
    if (size > 1) {
        expressionS factor;
        set_constant(&factor, size);
        count = {make_expr_symbol(&count), make_expr_symbol(&factor), 0, O_multiply, true, false};
    }
    if (now_seg == absolute_section) {
        koda_bad("space allocation too complex in absolute section");
        subseg_set(text_section, 0);
    }
    if (mri_common_symbol) {
        koda_bad("space allocation too complex in common section");
        mri_common_symbol = nullptr;
    }
    *frag_var(rs_space, 1, 1, 0, make_expr_symbol(&count), 0, nullptr) = char(fill);
}

static void repeat_value(offsetT count, const expressionS& value, int size)
{
    if (count <= 0 || !fits_into_section(".space", count, size))
        return;
    if (value.X_op == O_constant && now_seg != absolute_section) {
        char* bytes = frag_var(rs_fill, size, size, 0, nullptr, count, nullptr);
        store_constant(bytes, value, size);
        return;
    }
    do {
        expressionS copy = value;
        emit_expr(&copy, size);
    } while (--count > 0 && now_seg != absolute_section);
}

void s_space(int size)
{
    expressionS count, fill;
    expression(&count);
    if (skip_comma())
        data_expression(&fill, size);
    else
        set_constant(&fill, 0);

    int unit = std::max(size, 1);
    int64_t bytes = count.X_op == O_constant ? int64_t(count.X_add_number) * unit : 0;
    if (fill.X_op != O_constant || fill.X_add_number < -128 || fill.X_add_number > 255 ||
        (size > 1 && fill.X_add_number != 0)) {
        if (count.X_op == O_constant)
            repeat_value(count.X_add_number, fill, unit);
        else
            koda_bad("Unsupported variable size or fill value");
    } else if (count.X_op == O_constant) {
        if (fits_into_section(".space", count.X_add_number, unit))
            space_of_known_size(offsetT(bytes), fill.X_add_number);
    } else {
        space_of_unknown_size(count, unit, fill.X_add_number);
    }
    if (flag_mri && bytes % 2 != 0)
        mri_pending_align = true;
    demand_empty_rest_of_line();
}

void s_fill(int)
{
    constexpr int most = 8;
    expressionS count;
    expression(&count);
    bool late = count.X_op == O_symbol || count.X_op > O_big;
    offsetT repeat = late ? 0 : absolute_value(count);
    offsetT size = 1;
    offsetT value = 0;
    if (skip_comma()) {
        if (*input_line_pointer != ',')
            size = get_absolute_expression();
        if (skip_comma())
            value = get_absolute_expression();
    }
    if (size > most) {
        koda_warn(".fill size clamped to %d.", most);
        size = most;
    }
    if (size < 0) {
        koda_warn("Size negative: .fill ignored.");
    } else if (late && size > 1 && value != 0) {
        koda_bad("Unsupported variable size or fill value");
    } else if (late && size > 0) {
        space_of_unknown_size(count, size, value);
    } else if (repeat < 0) {
        koda_warn("Repeat < 0, .fill ignored");
    } else if (repeat > 0 && size > 0 && fits_into_section(".fill", repeat, size)) {
        char* bytes = frag_var(rs_fill, size, size, 0, nullptr, repeat, nullptr);
        memset(bytes, 0, size_t(size));
        number_to_chars_littleendian(bytes, value, std::min(size, 4));
    }
    demand_empty_rest_of_line();
}

void do_align(int power, const char* fill, int length, unsigned max)
{
    bool code = now_seg != data_section && !seg_info(now_seg)->bss;
    if (power == 0) {
        // every address is a multiple of 1
    } else if (mri_common_symbol) {
        uint32_t mask = (1u << power) - 1;
        S_SET_VALUE(mri_common_symbol,
                    offsetT((uint32_t(S_GET_VALUE(mri_common_symbol)) + mask) & ~mask));
        return;
    } else if (now_seg == absolute_section) {
        frag_align(power, 0, max);
    } else if (code && (!fill || (length == 1 && *fill == '\x90'))) {
        constexpr int longest_pattern = 15;
        frag_grow(longest_pattern);
        frag_now->fr_targ = flag_16bit_code;
        *frag_var(rs_align_code, longest_pattern, 1, max, nullptr, power, nullptr) = '\x90';
    } else if (fill) {
        frag_align_pattern(power, fill, length, max);
    } else {
        frag_align(power, 0, max);
    }
    record_alignment(now_seg, power);
}

// The binary logarithm of an alignment in bytes.
static offsetT power_of(offsetT bytes)
{
    if (bytes == 0)
        return 0;
    if (!std::has_single_bit(unsigned(bytes)))
        koda_bad("Alignment not a power of 2");
    return std::countr_zero(unsigned(bytes));
}

static void s_align(int fill_width, bool in_bytes)
{
    constexpr unsigned most = 15;
    offsetT align = std::max(fill_width, 0);
    if (!is_it_end_of_statement()) {
        align = get_absolute_expression();
        skip_blank();
    }
    if (in_bytes)
        align = power_of(align);
    if (unsigned(align) > most) {
        koda_bad("Alignment too large: %u assumed", most);
        align = most;
    }

    bool filled = false;
    offsetT fill = 0;
    offsetT max = 0;
    if (skip_comma()) {
        if (*input_line_pointer != ',') {
            fill = get_absolute_expression();
            filled = true;
        }
        if (skip_comma())
            max = get_absolute_expression();
    }
    if (filled) {
        int width = fill_width < 0 ? -fill_width : 1;
        char pattern[4];
        number_to_chars_littleendian(pattern, fill, width);
        do_align(align, pattern, width, unsigned(max));
    } else {
        if (fill_width < 0)
            koda_warn("expected fill pattern missing");
        do_align(align, nullptr, 0, unsigned(max));
    }
    demand_empty_rest_of_line();
}

void s_align_bytes(int fill_width)
{
    s_align(fill_width, true);
}

void s_align_ptwo(int fill_width)
{
    s_align(fill_width, false);
}
