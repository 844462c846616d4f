// The tables of names and variables, the keywords that set them, and the keyword RADIX.
#include "premac.hpp"

hash_table assign_hash_table;
hash_table vars;

void hash_add_to_string_table(hash_table& table, std::string_view key, std::string_view text,
                              bool again)
{
    hs& entry = table[std::string(key)];
    if (!again && !entry.text.empty())
        report_error("redefinition not allowed\n");
    entry = {hs::hash_string, 0, std::string(text)};
}

void hash_add_to_int_table(hash_table& table, std::string_view key, int value)
{
    table[std::string(key)] = {hs::hash_integer, value, {}};
}

const hs* hash_lookup(const hash_table& table, std::string_view key)
{
    auto found = table.find(key);
    return found == table.end() ? nullptr : &found->second;
}

void do_assign(sb& operands, int again)
{
    exp_t value;
    check_end(exp_parse(0, operands, value), operands);
    sb text;
    exp_string(value, text);
    hash_add_to_string_table(assign_hash_table, label.text(), text.text(), again);
}

void do_assigna(sb& operands, int)
{
    int value = 0;
    check_end(exp_get_abs(".ASSIGNA needs constant expression argument.\n", 0, operands, value),
              operands);
    if (label.len)
        hash_add_to_int_table(vars, label.text(), value);
    else
        report_error(".ASSIGNA without label.\n");
}

void do_assignc(sb& operands, int)
{
    sb text;
    getstring(sb_skip_white(0, operands), operands, text);
    if (label.len)
        hash_add_to_string_table(vars, label.text(), text.text(), true);
    else
        report_error(".ASSIGNS without label.\n");
}

void do_reg(sb& operands, int)
{
    sb text;
    int index = sb_skip_white(0, operands);
    if (mri) {
        while (!at_end(operands, index) && !is_white(operands.ptr[index]))
            sb_add_char(text, operands.ptr[index++]);
    } else {
        if (at(operands, index) != '(') {
            report_error("misplaced ( .\n");
            return;
        }
        for (++index; index < operands.len && operands.ptr[index] != ')'; ++index)
            sb_add_char(text, operands.ptr[index]);
    }
    hash_add_to_string_table(assign_hash_table, label.text(), text.text(), true);
}

void do_radix(sb& operands, int)
{
    char letter = at(operands, sb_skip_white(0, operands));
    switch (letter) {
    case 'B':
    case 'b':
        radix = 2;
        break;
    case 'Q':
    case 'q':
        radix = 8;
        break;
    case 'D':
    case 'd':
        radix = 10;
        break;
    case 'H':
    case 'h':
        radix = 16;
        break;
    default:
        report_error("radix is %c must be one of b, q, d or h\n", letter);
    }
}
