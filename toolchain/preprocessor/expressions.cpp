// Expressions: a 32-bit number, and at most one added and one subtracted name.
#include "premac.hpp"

#include <algorithm>
#include <cstdint>

static bool join(std::string_view& mine, std::string_view theirs)
{
    if (theirs.empty())
        return true;
    bool was_free = mine.empty();
    mine = theirs;
    return was_free;
}

static void add(exp_t& left, const exp_t& right, bool subtract)
{
    bool possible = join(left.add_symbol, subtract ? right.sub_symbol : right.add_symbol);
    possible &= join(left.sub_symbol, subtract ? right.add_symbol : right.sub_symbol);
    if (!possible)
        report_error("can't add two relocatable expressions\n");
    uint32_t value = right.value;
    left.value = uint32_t(left.value) + (subtract ? -value : value);
}

static void combine(exp_t& left, char operation, const exp_t& right)
{
    if (operation == '+' || operation == '-') {
        add(left, right, operation == '-');
        return;
    }
    if (!left.is_absolute() || !right.is_absolute())
        report_error("the %c operator cannot take non-absolute arguments.\n", operation);
    // Use 64 bits, since the smallest number divided by -1 does not fit into 32.
    int64_t value = left.value;
    switch (operation) {
    case '*':
        value *= right.value;
        break;
    case '/':
        if (right.value == 0)
            report_error("attempt to divide by zero.\n");
        else
            value /= right.value;
        break;
    case '&':
        value &= right.value;
        break;
    case '|':
        value |= right.value;
        break;
    case '~':
        value ^= right.value;
        break;
    }
    left.value = int32_t(value);
}

// Reads a decimal number, or a hexadecimal one after 0x.
static int parse_number(int index, const sb& line, int& value)
{
    int base = 10;
    if (line.ptr[index] == '0' && (at(line, index + 1) | 0x20) == 'x' &&
        digit_value(at(line, index + 2)) < 16) {
        base = 16;
        index += 2;
    }
    constexpr uint64_t too_large = uint64_t(1) << 32;
    uint64_t number = 0;
    for (int digit; (digit = digit_value(at(line, index))) < base; ++index)
        number = std::min(number * base + digit, too_large);
    if (number == too_large)
        report_error("number in expression does not fit into 32 bits.\n");
    value = int32_t(number);
    return index;
}

static int parse_primary(int index, sb& line, exp_t& result)
{
    char c = at(line, index);
    if (is_digit(c)) {
        index = parse_number(index, line, result.value);
    } else if (std::string_view name = dotted_name_at(line, index); !name.empty()) {
        result.add_symbol = name;
        index += name.size();
    } else if (c == '"') {
        report_error("string where expression expected.\n");
        sb skipped;
        index = getstring(index, line, skipped);
    } else {
        report_error("can't find primary in expression.\n");
        index += index < line.len;
    }
    return index;
}

static constexpr std::string_view operators[] = {"*/", "+-", "&", "|~"}; // highest precedence first
static constexpr int loosest = std::size(operators) - 1;

// Parses an expression with the operators up to index LEVEL of `operators`.
static int parse_level(int level, int index, sb& line, exp_t& result)
{
    index = sb_skip_white(index, line);
    if (level >= 0) {
        index = parse_level(level - 1, index, line, result);
        while (index < line.len &&
               operators[level].find(line.ptr[index]) != std::string_view::npos) {
            char operation = line.ptr[index];
            exp_t right;
            index = parse_level(level - 1, index + 1, line, right);
            combine(result, operation, right);
        }
        return index;
    }

    char c = at(line, index);
    if (c == '(') {
        index = parse_level(loosest, index + 1, line, result);
        if (at(line, index) == ')')
            ++index;
        else
            report_error("misplaced closing parens.\n");
    } else if (c == '+' || c == '-' || c == '~') {
        exp_t operand;
        index = parse_level(level, index + 1, line, operand);
        if (c == '~')
            combine(operand, '~', exp_t{-1, {}, {}});
        if (c == '-')
            add(result, operand, true);
        else
            result = operand;
    } else {
        index = parse_primary(index, line, result);
    }
    return sb_skip_white(index, line);
}

int exp_parse(int index, sb& line, exp_t& result)
{
    result = {};
    return parse_level(loosest, index, line, result);
}

int exp_get_abs(const char* message, int index, sb& line, int& value)
{
    exp_t expression;
    index = exp_parse(index, line, expression);
    if (!expression.is_absolute())
        report_error("%s", message);
    value = expression.value;
    return index;
}

bool operands_end(int index, const sb& line)
{
    if (at_end(line, index))
        return true;
    // The operands also end where a comment begins: at a # or, in MRI syntax, after a blank.
    char c = line.ptr[index];
    return c == '#' || (mri && c != ',' && index > 0 && is_white(line.ptr[index - 1]));
}

void check_end(int index, const sb& line)
{
    if (!operands_end(index, line))
        report_error("can't read `%s' in expression.\n",
                     std::string(line.text().substr(size_t(index))).c_str());
}

void exp_string(const exp_t& expression, sb& out)
{
    std::string text(expression.add_symbol);
    if (expression.value != 0 && !text.empty())
        text += '+';
    if (expression.value != 0 || (text.empty() && expression.sub_symbol.empty()))
        text += std::to_string(expression.value);
    if (!expression.sub_symbol.empty())
        text += '-';
    text += expression.sub_symbol;
    sb_add_buffer(out, text.data(), text.size());
}
