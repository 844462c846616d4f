// Keywords that become the assembler's directives for data, space and alignment.
#include "premac.hpp"

#include <climits>
#include <cstdint>
#include <utility>

// Reads the suffix for the size. Without a suffix, the size is 4.
static int get_opsize(int index, const sb& operands, int& size)
{
    index += at(operands, index) == '.';
    char c = at(operands, index);
    size = 4;
    switch (c) {
    case 'B':
    case 'b':
        size = 1;
        break;
    case 'W':
    case 'w':
        size = 2;
        break;
    case 'L':
    case 'l':
        break;
    case ' ':
    case '\t':
    case 0:
        return index;
    default:
        report_error("size must be one of b, w or l, is %c.\n", c);
    }
    return index + 1;
}

static const char* separate(bool& first)
{
    return std::exchange(first, false) ? "" : ",";
}

void do_data(sb& operands, int size)
{
    int index = 0;
    if (size == 0)
        index = get_opsize(index, operands, size);
    fputs(size == 1 ? ".byte\t" : size == 2 ? ".short\t" : ".long\t", outfile);

    index = sb_skip_white(index, operands);
    bool first = true;
    while (!at_end(operands, index)) {
        sb text;
        if (alternate && operands.ptr[index] == '"') {
            index = sb_skip_white(getstring(index, operands, text), operands);
            if (text.len) {
                fputs(separate(first), outfile);
                sb_print(outfile, text);
            }
        } else {
            exp_t value;
            index = exp_parse(index, operands, value);
            exp_string(value, text);
            fputs(separate(first), outfile);
            sb_print_at(outfile, 0, text);
        }
        if (at(operands, index) != ',')
            break;
        index = sb_skip_white(index + 1, operands);
    }
    // Keep the blanks between the last number and the rest of the line.
    while (index > 0 && index < operands.len && is_white(operands.ptr[index - 1]))
        --index;
    sb_print_at(outfile, index, operands);
    putc('\n', outfile);
}

void do_datab(sb& operands, int)
{
    int size, repeat = 0, value = 0;
    int index = get_opsize(0, operands, size);
    index = exp_get_abs("datab repeat must be constant.\n", index, operands, repeat);
    index = exp_get_abs("datab data must be absolute.\n", sb_skip_comma(index, operands), operands,
                        value);
    check_end(index, operands);
    fprintf(outfile, ".fill\t%d,%d,%d\n", repeat, size, value);
}

static void write_string(const sb& text, int kind)
{
    bool first = true;
    if (kind == counted) {
        if (text.len > 255)
            report_error("string for SDATAC longer than 255 characters (%d).\n", text.len);
        fprintf(outfile, "%s%d", separate(first), text.len);
    }
    if (text.len) {
        fputs(separate(first), outfile);
        sb_print(outfile, text);
    }
    if (kind == zero_terminated)
        fprintf(outfile, "%s0", separate(first));
}

void do_sdata(sb& operands, int kind)
{
    fputs(".byte\t", outfile);
    int index = sb_skip_white(0, operands);
    while (!at_end(operands, index)) {
        sb text;
        int end = get_any_string(index, operands, text, false, true);
        write_string(text, kind);
        index = sb_skip_white(end, operands);
        if (at_end(operands, index))
            break;
        char c = operands.ptr[index];
        if (c == ',') {
            index = sb_skip_white(index + 1, operands);
        } else if (!alternate || (index == end && !starts_string(c))) {
            report_error("illegal character in SDATA line (0x%x).\n",
                         static_cast<unsigned char>(c));
            break;
        }
        putc(',', outfile);
    }
    putc('\n', outfile);
}

void do_sdatab(sb& operands, int)
{
    int repeat = 0;
    int index = exp_get_abs("Must have absolute SDATAB repeat count.\n", 0, operands, repeat);
    if (repeat <= 0) {
        report_error("Must have positive SDATAB repeat count (%d).\n", repeat);
        repeat = 1;
    }
    sb text;
    index = getstring(sb_skip_comma(index, operands), operands, text);
    check_end(sb_skip_white(index, operands), operands);
    for (int i = 0; i < repeat; ++i) {
        fputs(i ? "\t.byte\t" : ".byte\t", outfile);
        sb_print(outfile, text);
        putc('\n', outfile);
    }
}

void do_res(sb& operands, int kind)
{
    int size;
    int index = sb_skip_white(get_opsize(0, operands, size), operands);
    const char* start = "";
    do {
        int count = 0;
        index =
            exp_get_abs("res needs absolute expression for fill count.\n", index, operands, count);
        int64_t bytes = (int64_t(count) + (kind != plain)) * size;
        if (bytes > INT_MAX) {
            report_error(".space repeat count is too large\n");
            bytes = 0;
        }
        fprintf(outfile, "%s.space\t%d\n", start, int(bytes));
        start = "\t";
        if (operands_end(index, operands))
            break;
        index = sb_skip_comma(index, operands);
    } while (!at_end(operands, index));
}

void do_align(sb& operands, int)
{
    int alignment = 0;
    int index = exp_get_abs("align needs absolute expression.\n", 0, operands, alignment);
    if (alignment != 1 && alignment != 2 && alignment != 4)
        report_warning("alignment must be one of 1, 2 or 4.\n");
    fprintf(outfile, ".align\t%d", alignment);
    if (!operands_end(index, operands)) {
        int fill = 0;
        index = exp_get_abs(".align needs absolute fill value.\n", sb_skip_comma(index, operands),
                            operands, fill);
        fprintf(outfile, ",%d", fill);
        check_end(index, operands);
    }
    putc('\n', outfile);
}
