// AIF and its MRI equivalents. The innermost open conditional decides whether lines are skipped.
#include "premac.hpp"

#include <strings.h>

namespace {

struct conditional_level {
    bool on;
    bool hadelse;
    std::string place = {}; // where it was opened
};

} // namespace

static conditional_level ifstack[100] = {{true, false}}; // the outermost level is always on
static int ifi;

bool condass_on()
{
    return ifstack[ifi].on;
}

int open_conditionals()
{
    return ifi;
}

void close_conditionals(int still_open)
{
    ifi = std::min(ifi, still_open);
}

void report_open_conditionals()
{
    for (int i = 1; i <= ifi; ++i)
        report_error("%sAIF without AENDI.\n", ifstack[i].place.c_str());
}

static void check_depth(const char* message)
{
    if (ifi == std::size(ifstack) - 1)
        fatal("%s", message);
}

static void open_level(bool condition)
{
    bool on = condass_on() && condition;
    ifstack[++ifi] = {on, false, input_place()};
}

static bool compare(int difference, int comparison)
{
    switch (comparison) {
    case EQ:
        return difference == 0;
    case NE:
        return difference != 0;
    case LT:
        return difference < 0;
    case LE:
        return difference <= 0;
    case GT:
        return difference > 0;
    default:
        return difference >= 0;
    }
}

// The comparison at INDEX, or -1.
static int get_comparison(int& index, const sb& line)
{
    std::string_view name = line.text().substr(std::min(index, line.len), 2);
    index = sb_skip_white(index + name.size(), line);
    const char* const names[] = {"EQ", "NE", "LT", "LE", "GT", "GE"};
    for (int i = EQ; i <= GE; ++i)
        if (equal_without_case(name, names[i]))
            return i;
    return -1;
}

static bool compare_strings(int index, sb& condition)
{
    sb left, right;
    index = sb_skip_white(getstring(index, condition, left), condition);
    int comparison = get_comparison(index, condition);
    if (comparison != EQ && comparison != NE) {
        report_error("Comparison operator for strings must be EQ or NE\n");
        return false;
    }
    getstring(index, condition, right);
    return (left.text() == right.text()) == (comparison == EQ);
}

bool istrue(sb& condition)
{
    int index = sb_skip_white(0, condition);
    if (starts_string(at(condition, index)))
        return compare_strings(index, condition);

    exp_t left, right;
    index = exp_parse(index, condition, left);
    int comparison = get_comparison(index, condition);
    if (comparison < 0) {
        report_error("Comparison operator must be one of EQ, NE, LT, LE, GT or GE.\n");
        return false;
    }
    if (at(condition, index) == '"') {
        report_warning("String compared against expression.\n");
        return false;
    }
    check_end(exp_parse(index, condition, right), condition);
    if (!left.is_absolute() || !right.is_absolute()) {
        report_error("Conditional operator must have absolute operands.\n");
        return false;
    }
    return compare((left.value > right.value) - (left.value < right.value), comparison);
}

void do_aif(sb& operands, int)
{
    check_depth("AIF nesting unreasonable.\n");
    open_level(condass_on() && istrue(operands));
}

void do_if(sb& operands, int comparison)
{
    check_depth("IF nesting unreasonable.\n");
    int value = 0;
    if (condass_on())
        check_end(
            exp_get_abs("Conditional operator must have absolute operands.\n", 0, operands, value),
            operands);
    open_level(compare(value, comparison));
}

// Reads a string with its single quotes. Without quotes, reads the text up to TERMINATOR, and
// removes trailing blanks.
static int get_mri_string(int index, const sb& line, sb& out, char terminator)
{
    index = sb_skip_white(index, line);
    if (at(line, index) == '\'') {
        sb_add_char(out, '\'');
        index = copy_quoted(index, line, out, false);
        sb_add_char(out, '\'');
        return sb_skip_white(index, line);
    }
    while (index < line.len && line.ptr[index] != terminator)
        sb_add_char(out, line.ptr[index++]);
    while (out.len > 0 && is_white(out.ptr[out.len - 1]))
        --out.len;
    return index;
}

void do_ifc(sb& operands, int negate)
{
    check_depth("IF nesting unreasonable.\n");
    if (!condass_on()) {
        open_level(false);
        return;
    }
    sb first, second;
    int index = get_mri_string(0, operands, first, ',');
    if (at(operands, index) != ',') {
        report_error("Bad format for IF or IFNC.\n");
        return;
    }
    get_mri_string(index + 1, operands, second, ';');
    open_level((first.text() == second.text()) != bool(negate));
}

void do_aelse(sb&, int)
{
    conditional_level& level = ifstack[ifi];
    if (ifi == 0)
        report_error("AELSE without AIF.\n");
    else if (level.hadelse)
        report_error("Multiple AELSEs in AIF.\n");
    else
        level = {!level.on && ifstack[ifi - 1].on, true, std::move(level.place)};
}

void do_aendi(sb&, int)
{
    if (ifi == 0)
        report_error("AENDI without AIF.\n");
    else
        --ifi;
}
