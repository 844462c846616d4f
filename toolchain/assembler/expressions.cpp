// Reads expressions by precedence climbing, with the ranks in the tables below. The sum of a symbol
// and a number becomes an O_symbol, not an O_add, since a relocation can express it.
#include "expressions.hpp"

#include "flonum.hpp"
#include "input_stack.hpp"
#include "sections.hpp"
#include "statements.hpp"

#include <string>
#include <strings.h>
#include <unordered_map>

std::array<LITTLENUM_TYPE, SIZE_OF_LARGE_NUMBER + 6> generic_bignum;

static const struct operator_tables {
    std::array<operatorT, 256> op_encoding{};
    std::array<uint8_t, O_max> op_rank{};
    std::array<uint8_t, 256> digit; // value of a digit of any base; 99: not a digit

    constexpr operator_tables() : digit()
    {
        op_encoding['*'] = O_multiply;
        op_encoding['/'] = O_divide;
        op_encoding['%'] = O_modulus;
        op_encoding['+'] = O_add;
        op_encoding['-'] = O_subtract;
        op_encoding['|'] = O_bit_inclusive_or;
        op_encoding['^'] = O_bit_exclusive_or;
        op_encoding['&'] = O_bit_and;
        op_encoding['!'] = O_bit_or_not;
        op_encoding['<'] = O_lt;
        op_encoding['>'] = O_gt;

        for (int op = O_uminus; op <= O_logical_not; ++op)
            op_rank[op] = 8;
        for (int op = O_multiply; op <= O_right_shift; ++op)
            op_rank[op] = 7;
        for (int op = O_bit_inclusive_or; op <= O_bit_and; ++op)
            op_rank[op] = 6;
        op_rank[O_add] = op_rank[O_subtract] = 4;
        for (int op = O_eq; op <= O_gt; ++op)
            op_rank[op] = 3;
        op_rank[O_logical_and] = 2;
        op_rank[O_logical_or] = 1;

        digit.fill(99);
        for (int c = 0; c < 10; ++c)
            digit['0' + c] = uint8_t(c);
        for (int c = 0; c < 6; ++c)
            digit['a' + c] = digit['A' + c] = uint8_t(10 + c);
    }
} tables;

unsigned digit_value(char c)
{
    return tables.digit[static_cast<unsigned char>(c)];
}

struct source_place {
    const char* file;
    unsigned line;
};
static std::unordered_map<const symbolS*, source_place> expr_symbol_lines;

symbolS* make_expr_symbol(const expressionS* expression)
{
    if (expression->X_op == O_symbol && expression->X_add_number == 0)
        return expression->X_add_symbol;
    bool constant = expression->X_op == O_constant;
    symbolS* symbol =
        symbol_create("L0\1", constant ? absolute_section : expr_section, 0, &zero_address_frag);
    symbol->sy_value = *expression;
    symbol->sy_resolved = constant;
    source_place place;
    koda_where(&place.file, &place.line);
    expr_symbol_lines[symbol] = place;
    return symbol;
}

bool expr_symbol_where(const symbolS* symbol, const char** file, unsigned* line)
{
    auto found = expr_symbol_lines.find(symbol);
    if (found == expr_symbol_lines.end())
        return false;
    *file = found->second.file;
    *line = found->second.line;
    return true;
}

static void set_symbol(expressionS* result, symbolS* symbol)
{
    result->X_op = O_symbol;
    result->X_add_symbol = symbol;
    result->X_add_number = 0;
}

void set_constant(expressionS* result, int64_t value)
{
    result->X_op = O_constant;
    result->X_add_number = offsetT(uint32_t(value));
    result->X_unsigned = value >= 0;
    result->X_negative = value < 0 && result->X_add_number >= 0;
}

static int64_t constant_value(const expressionS* constant)
{
    if (constant->X_negative)
        return int64_t(constant->X_add_number) - (int64_t(1) << 32);
    return constant->X_unsigned ? int64_t(uint32_t(constant->X_add_number))
                                : constant->X_add_number;
}

// Continues a number that needs more than 32 bits; START is its value so far.
static void read_bignum(unsigned radix, uint64_t start, expressionS* result)
{
    generic_bignum = {};
    size_t size = 0;
    for (; start; start >>= LITTLENUM_NUMBER_OF_BITS)
        generic_bignum[size++] = LITTLENUM_TYPE(start);
    unsigned digit;
    for (; (digit = digit_value(*input_line_pointer)) < radix; ++input_line_pointer) {
        uint32_t carry = digit;
        for (size_t i = 0; i < size; ++i) {
            carry += generic_bignum[i] * radix;
            generic_bignum[i] = LITTLENUM_TYPE(carry);
            carry >>= LITTLENUM_NUMBER_OF_BITS;
        }
        if (carry && size < SIZE_OF_LARGE_NUMBER)
            generic_bignum[size++] = LITTLENUM_TYPE(carry);
    }
    result->X_op = O_big;
    result->X_add_number = offsetT(size);
}

static void integer_constant(unsigned radix, expressionS* result)
{
    uint64_t number = 0;
    unsigned digit;
    for (; (digit = digit_value(*input_line_pointer)) < radix; ++input_line_pointer) {
        number = number * radix + digit;
        if (number >> 32) {
            ++input_line_pointer;
            read_bignum(radix, number, result);
            return;
        }
    }
    set_constant(result, int64_t(number));

    auto label = int(number);
    switch (*input_line_pointer) {
    case 'b': {
        ++input_line_pointer;
        symbolS* symbol = symbol_find(fb_label_name(label, 0).c_str());
        if (symbol && S_IS_DEFINED(symbol)) {
            set_symbol(result, symbol);
        } else {
            koda_bad("backw. ref to unknown label \"%d:\", 0 assumed.", label);
            set_constant(result, 0);
        }
        break;
    }
    case 'f':
        ++input_line_pointer;
        set_symbol(result, symbol_find_or_make(fb_label_name(label, 1).c_str()));
        break;
    case '$':
        ++input_line_pointer;
        set_symbol(result, symbol_find_or_make(
                               dollar_label_name(label, !dollar_label_defined(label)).c_str()));
        break;
    }
}

static void floating_constant(expressionS* result)
{
    char kind = *input_line_pointer++ | 0x20;
    const char* text = input_line_pointer;
    int status = atof_generic(&text, &generic_floating_point_number);
    input_line_pointer += text - input_line_pointer;
    if (status == ERROR_EXPONENT_OVERFLOW)
        koda_bad("bad floating-point constant: exponent overflow, probably assembling junk");
    else if (status != 0)
        koda_bad("bad floating-point constant: unknown error code=%d.", status);
    result->X_op = O_big;
    result->X_add_number = -kind;
}

// The byte after a leading 0 selects the base, or a floating-point number.
static void number_with_zero(expressionS* result)
{
    char c = input_line_pointer[1];
    switch (c) {
    case 'x':
    case 'X':
        input_line_pointer += 2;
        integer_constant(16, result);
        return;
    case 'b':
        if (input_line_pointer[2] < '0' || input_line_pointer[2] > '9') {
            integer_constant(10, result);
            return;
        }
        [[fallthrough]];
    case 'B':
        input_line_pointer += 2;
        integer_constant(2, result);
        return;
    case 'f': // 0f is the next label 0
    case '$':
        integer_constant(10, result);
        return;
    case 'd':
    case 'D':
    case 'e':
    case 'E':
    case 'F':
    case 'g':
    case 'G':
    case 'r':
        ++input_line_pointer;
        floating_constant(result);
        return;
    }
    ++input_line_pointer;
    if (c >= '0' && c <= '7')
        integer_constant(8, result);
    else
        set_constant(result, 0);
}

static segT operand(expressionS* result);

static segT unary_operator(expressionS* result)
{
    char op = *input_line_pointer++;
    operand(result);
    if (result->X_op == O_constant) {
        int64_t value = constant_value(result);
        set_constant(result, op == '-' ? -value : op == '~' ? ~value : !result->X_add_number);
    } else if (result->X_op != O_illegal && result->X_op != O_absent) {
        symbolS* symbol = make_expr_symbol(result);
        result->X_add_symbol = symbol;
        result->X_op = op == '-' ? O_uminus : op == '~' ? O_bit_not : O_logical_not;
        result->X_add_number = 0;
    } else {
        koda_warn("Unary operator %c ignored because bad operand follows", op);
    }
    return absolute_section;
}

// .startof.(name) and .sizeof.(name) are symbols whose values the linker sets.
static bool section_operator(expressionS* result)
{
    for (const char* prefix : {".startof.", ".sizeof."}) {
        size_t length = strlen(prefix);
        if (strncasecmp(input_line_pointer, prefix, length) != 0 ||
            is_part_of_name(input_line_pointer[length]))
            continue;
        input_line_pointer += length;
        skip_blank();
        if (*input_line_pointer != '(') {
            koda_bad("syntax error in .startof. or .sizeof.");
            set_constant(result, 0);
            return true;
        }
        ++input_line_pointer;
        skip_blank();
        char* name = input_line_pointer;
        char c = get_symbol_end();
        std::string symbol = std::string(prefix) + name;
        *input_line_pointer = c;
        skip_blank();
        if (*input_line_pointer == ')')
            ++input_line_pointer;
        else
            koda_bad("syntax error in .startof. or .sizeof.");
        set_symbol(result, symbol_make(symbol.c_str()));
        return true;
    }
    return false;
}

static void current_location(expressionS* result)
{
    ++input_line_pointer;
    if (now_seg == absolute_section)
        set_constant(result, offsetT(abs_section_offset));
    else
        set_symbol(result, symbol_create("L0\1", now_seg, offsetT(frag_now_fix()), frag_now));
}

static void named_operand(expressionS* result)
{
    char* name = input_line_pointer;
    char c = get_symbol_end();
    symbolS* symbol = symbol_find_or_make(name);
    *input_line_pointer = c;
    segT segment = S_GET_SEGMENT(symbol);
    if (segment == absolute_section && symbol->sy_value.X_op == O_constant) {
        *result = symbol->sy_value;
    } else if (segment == reg_section) {
        result->X_op = O_register;
        result->X_add_number = S_GET_VALUE(symbol);
    } else {
        set_symbol(result, symbol_for_use(symbol));
    }
}

static segT bracketed_operand(expressionS* result)
{
    char closing = *input_line_pointer++ == '(' ? ')' : ']';
    segT segment = expression(result);
    if (*input_line_pointer == closing)
        ++input_line_pointer;
    else
        koda_bad("Missing ')' assumed");
    skip_blank();
    return segment;
}

// Replaces a difference by its value if later changes of addresses cannot affect it.
static void clean_up_expression(expressionS* e)
{
    if (e->X_op == O_subtract) {
        offsetT distance = 0;
        if (e->X_add_symbol == e->X_op_symbol ||
            known_distance(e->X_add_symbol, e->X_op_symbol, &distance))
            set_constant(e, wrapping_add(distance, e->X_add_number));
    }
    if (e->X_op < O_symbol || e->X_op == O_register || e->X_op == O_big)
        e->X_add_symbol = nullptr;
    if (e->X_op < O_multiply)
        e->X_op_symbol = nullptr;
}

static segT plain_operand(expressionS* result);

// Reads one operand. Operands can contain others, so the depth is limited.
static segT operand(expressionS* result)
{
    constexpr int deepest = 1000;
    static int depth;
    if (++depth > deepest)
        koda_fatal("expression nested too deeply");
    segT segment = plain_operand(result);
    --depth;
    return segment;
}

static segT plain_operand(expressionS* result)
{
    *result = {};
    result->X_unsigned = true;
    skip_blank();
    char c = *input_line_pointer;
    if (c >= '1' && c <= '9') {
        integer_constant(10, result);
    } else if (is_name_beginner(c) && c != '.') {
        named_operand(result);
    } else {
        switch (c) {
        case '0':
            number_with_zero(result);
            break;
        case '(':
        case '[':
            return bracketed_operand(result);
        case '+':
            ++input_line_pointer;
            return operand(result);
        case '-':
        case '~':
        case '!':
            unary_operator(result);
            break;
        case '.':
            if (!is_part_of_name(input_line_pointer[1]))
                current_location(result);
            else if (!section_operator(result))
                named_operand(result);
            break;
        case '\'':
            ++input_line_pointer;
            set_constant(result, static_cast<signed char>(*input_line_pointer));
            if (*input_line_pointer)
                ++input_line_pointer;
            break;
        case '\0':
        case ',':
        case '\n':
        case ';':
            result->X_op = O_absent;
            break;
        default:
            koda_bad("Bad expression");
            ++input_line_pointer;
            set_constant(result, 0);
        }
    }
    clean_up_expression(result);
    skip_blank();
    if (result->X_add_symbol)
        result->X_add_symbol->sy_used = true;
    return result->X_op == O_symbol     ? S_GET_SEGMENT(result->X_add_symbol)
           : result->X_op == O_register ? reg_section
                                        : absolute_section;
}

static operatorT operator_here(int* length)
{
    const char* p = input_line_pointer;
    *length = 2;
    switch (*p) {
    case '<':
        if (p[1] == '<')
            return O_left_shift;
        if (p[1] == '=')
            return O_le;
        if (p[1] == '>')
            return O_ne;
        break;
    case '>':
        if (p[1] == '>')
            return O_right_shift;
        if (p[1] == '=')
            return O_ge;
        break;
    case '!':
        if (p[1] == '!')
            return O_bit_exclusive_or;
        break;
    case '&':
        if (p[1] == '&')
            return O_logical_and;
        break;
    case '|':
        if (p[1] == '|')
            return O_logical_or;
        break;
    }
    *length = 1;
    return tables.op_encoding[static_cast<unsigned char>(*p)];
}

offsetT operate(operatorT op, offsetT left, offsetT right)
{
    if ((op == O_divide || op == O_modulus) && right == 0) {
        koda_warn("division by zero");
        right = 1;
    }
    int64_t a = left;
    switch (op) {
    case O_multiply:
        return offsetT(uint32_t(left) * uint32_t(right));
    case O_divide:
        return offsetT(uint32_t(a / right));
    case O_modulus:
        return offsetT(a % right);
    case O_left_shift:
        return offsetT(uint32_t(left) << (right & 31));
    case O_right_shift:
        return left >> (right & 31);
    case O_bit_inclusive_or:
        return left | right;
    case O_bit_or_not:
        return left | ~right;
    case O_bit_exclusive_or:
        return left ^ right;
    case O_bit_and:
        return left & right;
    case O_add:
        return wrapping_add(left, right);
    case O_subtract:
        return wrapping_subtract(left, right);
    case O_eq:
        return -(left == right);
    case O_ne:
        return -(left != right);
    case O_lt:
        return -(left < right);
    case O_le:
        return -(left <= right);
    case O_ge:
        return -(left >= right);
    case O_gt:
        return -(left > right);
    case O_logical_and:
        return left && right;
    case O_logical_or:
        return left || right;
    default:
        koda_abort(__FILE__, __LINE__, __func__);
    }
}

static void fold_constants(expressionS* left, operatorT op, const expressionS* right)
{
    int64_t a = constant_value(left);
    int64_t b = constant_value(right);
    switch (op) {
    case O_add:
        return set_constant(left, a + b);
    case O_subtract:
        return set_constant(left, a - b);
    case O_bit_inclusive_or:
        return set_constant(left, a | b);
    case O_bit_or_not:
        return set_constant(left, a | ~b);
    case O_bit_exclusive_or:
        return set_constant(left, a ^ b);
    case O_bit_and:
        return set_constant(left, a & b);
    case O_left_shift:
        return set_constant(left, uint32_t(a) << (b & 31));
    case O_right_shift:
        return set_constant(left, uint32_t(a) >> (b & 31));
    default:
        return set_constant(left, operate(op, left->X_add_number, right->X_add_number));
    }
}

static void need_integer(expressionS* e, const char* side)
{
    if (e->X_op != O_big)
        return;
    koda_bad("%s operand is a %s; integer 0 assumed", side,
             e->X_add_number <= 0 ? "float" : "bignum");
    set_constant(e, 0);
    e->X_add_symbol = nullptr;
}

static void add_number(expressionS* e, const expressionS* number, bool subtract)
{
    if (e->X_op == O_constant)
        return fold_constants(e, subtract ? O_subtract : O_add, number);
    e->X_add_number =
        (subtract ? wrapping_subtract : wrapping_add)(e->X_add_number, number->X_add_number);
}

static bool keep_distances;

static void combine(expressionS* result, operatorT op, expressionS* right, segT* segment,
                    segT right_segment)
{
    offsetT distance = 0;
    if (op == O_subtract && result->X_op == O_symbol && right->X_op == O_symbol &&
        !keep_distances &&
        (result->X_add_symbol == right->X_add_symbol ||
         known_distance(result->X_add_symbol, right->X_add_symbol, &distance))) {
        set_constant(result, wrapping_add(distance, wrapping_subtract(result->X_add_number,
                                                                      right->X_add_number)));
        result->X_add_symbol = nullptr;
    } else if ((op == O_add || op == O_subtract) && right->X_op == O_constant) {
        add_number(result, right, op == O_subtract);
    } else if (op == O_add && result->X_op == O_constant) {
        std::swap(*result, *right);
        add_number(result, right, false);
        *segment = right_segment;
    } else if (result->X_op == O_constant && right->X_op == O_constant) {
        fold_constants(result, op, right);
    } else if (result->X_op == O_symbol && right->X_op == O_symbol &&
               (op == O_add || op == O_subtract ||
                (result->X_add_number == 0 && right->X_add_number == 0))) {
        result->X_op = op;
        result->X_op_symbol = right->X_add_symbol;
        result->X_add_number = (op == O_subtract ? wrapping_subtract : wrapping_add)(
            result->X_add_number, right->X_add_number);
    } else {
        symbolS* left_symbol = make_expr_symbol(result);
        symbolS* right_symbol = make_expr_symbol(right);
        *result = {left_symbol, right_symbol, 0, op, true, false};
    }
}

segT expr(int rank, expressionS* result)
{
    segT segment = operand(result);
    int length;
    operatorT op = operator_here(&length);
    while (op != O_illegal && tables.op_rank[op] > rank) {
        input_line_pointer += length;
        expressionS right;
        segT right_segment = expr(tables.op_rank[op], &right);
        if (right.X_op == O_absent) {
            koda_warn("missing operand; zero assumed");
            set_constant(&right, 0);
        }
        if (segment == undefined_section) {
            if (is_normal_section(right_segment))
                segment = right_segment;
        } else if (!is_normal_section(segment)) {
            segment = right_segment;
        } else if (right_segment != segment && is_normal_section(right_segment)) {
            koda_bad("operation combines symbols in different segments");
        }
        need_integer(result, "left");
        need_integer(&right, "right");
        combine(result, op, &right, &segment, right_segment);
        op = operator_here(&length);
    }
    if (result->X_add_symbol)
        result->X_add_symbol->sy_used = true;
    return result->X_op == O_constant ? absolute_section : segment;
}

void expression_of_distances(expressionS* result)
{
    keep_distances = true;
    expression(result);
    keep_distances = false;
}

offsetT get_single_number()
{
    expressionS number;
    operand(&number);
    return absolute_value(number);
}

char get_symbol_end()
{
    // Generated names can contain a byte 1.
    if (is_name_beginner(*input_line_pointer) || *input_line_pointer == '\1')
        while (is_part_of_name(*++input_line_pointer) || *input_line_pointer == '\1')
            ;
    char c = *input_line_pointer;
    *input_line_pointer = '\0';
    return c;
}
