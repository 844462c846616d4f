// Loops. Each step replaces an .AREPEAT or .AWHILE loop by one copy of its body and, after it, a
// new loop for the repetitions that remain.
#include "premac.hpp"

void do_arepeat(sb& operands, int)
{
    int line = linecount() - 1;
    std::string place = input_place();
    int count = 0;
    check_end(exp_get_abs("AREPEAT must have absolute operand.\n", 0, operands, count), operands);
    sb body;
    if (!buffer_and_nest(mri ? "REPT" : "AREPEAT", mri ? "ENDR" : "AENDR", body, get_line))
        fatal("%sAREPEAT without a AENDR at %d.\n", place.c_str(), line);
    if (count <= 0)
        return;

    sb text;
    sb_add_sb(text, body);
    if (count > 1) {
        // The parentheses keep the number decimal in any radix.
        std::string start = mri ? "\tREPT\t\\(" : "\t.AREPEAT\t\\(";
        sb_add_string(text, (start + std::to_string(count - 1) + ")\n").c_str());
        sb_add_sb(text, body);
        sb_add_string(text, mri ? "\tENDR\n" : "\t.AENDR\n");
    }
    include_buf("repeat expansion", std::move(text), include_repeat, include_next_index());
}

void do_aendr(sb&, int)
{
    report_error(mri ? "ENDR without a REPT.\n" : "AENDR without a AREPEAT.\n");
}

void do_awhile(sb& operands, int)
{
    int line = linecount() - 1;
    std::string place = input_place();
    sb condition;
    process_statement(0, operands, condition);
    bool holds = istrue(condition);
    sb body;
    if (!buffer_and_nest("AWHILE", "AENDW", body, get_line))
        fatal("%sAWHILE without a AENDW at %d.\n", place.c_str(), line);
    if (!holds)
        return;

    sb text;
    sb_add_sb(text, body);
    sb_add_string(text, "\t.AWHILE");
    sb_add_sb(text, operands);
    sb_add_char(text, '\n');
    sb_add_sb(text, body);
    sb_add_string(text, "\t.AENDW\n");
    include_buf("while expansion", std::move(text), include_while, include_next_index());
}

void do_aendw(sb&, int)
{
    report_error("AENDW without a AENDW.\n");
}

void do_exitm(sb&, int)
{
    exit_expansion();
}

void do_irp(sb& operands, int irpc)
{
    sb expansion;
    if (const char* error = expand_irp(irpc, 0, operands, expansion, get_line, comment_char))
        report_error("%s\n", error);
    sb_print_at(outfile, 0, expansion);
}
