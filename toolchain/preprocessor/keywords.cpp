// Executes keywords and expands macro calls. The handlers of simple keywords are here too.
#include "premac.hpp"

#include <algorithm>

namespace {

enum keyword_flags {
    substitute = 1,  // replace names and convert numbers in the operands first
    labelled = 2,    // a label is written before the output, on the same line
    takes_label = 4, // the label names what the keyword defines
    conditional = 8, // also handled in skipped lines
    sized = 16,      // a dot and a size may follow
    copied = 32,     // after the handler, the line is treated as an ordinary statement
};

struct keyword {
    std::string_view name;
    int flags;
    void (*handler)(sb& operands, int which);
    int which = 0;
};

} // namespace

static void ignore(sb&, int) {}

static void do_alternate(sb&, int)
{
    alternate = true;
    macro_init(alternate, mri, exp_get_abs);
}

static void do_org(sb&, int)
{
    report_error("ORG command not allowed.\n");
}

static void do_global(sb& operands, int)
{
    fputs(".global\t", outfile);
    sb_print_at(outfile, sb_skip_white(0, operands), operands);
    putc('\n', outfile);
}

static void do_print(sb& operands, int)
{
    const char* line_end = "\n";
    for (int index = sb_skip_white(0, operands); !at_end(operands, index);) {
        std::string_view word = name_at(operands, index);
        bool on = equal_without_case(word, "LIST");
        if (on || equal_without_case(word, "NOLIST")) {
            fputs(on ? ".list\n" : ".nolist\n", outfile);
            line_end = "";
        }
        index = sb_skip_comma(index + std::max<int>(word.size(), 1), operands);
    }
    fputs(line_end, outfile);
}

static void do_heading(sb& operands, int)
{
    sb title;
    getstring(sb_skip_white(0, operands), operands, title);
    fprintf(outfile, ".title\t\"%s\"\n", sb_terminate(title));
}

static void do_page(sb&, int)
{
    fputs(".eject\n", outfile);
}

static void do_form(sb& operands, int)
{
    int lines = 60, columns = 132;
    for (int index = sb_skip_white(0, operands); !at_end(operands, index);) {
        std::string_view word = operands.text().substr(index, 4);
        if (equal_without_case(word, "LIN="))
            index =
                exp_get_abs("form LIN= needs absolute expresssion.\n", index + 4, operands, lines);
        else if (equal_without_case(word, "COL="))
            index = exp_get_abs("form COL= needs absolute expresssion.\n", index + 4, operands,
                                columns);
        else
            ++index;
        index = sb_skip_comma(index, operands);
    }
    fprintf(outfile, ".psize %d,%d\n", lines, columns);
}

static void do_include(sb& operands, int)
{
    sb written;
    int index = sb_skip_white(0, operands);
    if (mri)
        while (index < operands.len && !is_white(operands.ptr[index]))
            sb_add_char(written, operands.ptr[index++]);
    else
        getstring(index, operands, written);
    const char* name = sb_terminate(written);
    for (const std::string& directory : include_path)
        if (new_file((directory + "/" + name).c_str()))
            return;
    if (!new_file(name))
        fatal("Can't open include file `%s'.\n", name);
}

static void do_end(sb& operands, int)
{
    had_end = true;
    if (mri) {
        sb_print_at(outfile, 0, operands);
        putc('\n', outfile);
    }
}

static void do_macro(sb& operands, int)
{
    int line = linecount() - 1;
    std::string place = input_place();
    const char* name;
    if (const char* error = define_macro(0, operands, label, get_line, name))
        report_error("%smacro at line %d: %s\n", input_place().empty() ? place.c_str() : "", line,
                     error);
}

static void do_endm(sb&, int)
{
    report_error(".ENDM without a matching .MACRO.\n");
}

static void do_local(sb&, int)
{
    report_error("LOCAL outside of MACRO\n");
}

static constexpr keyword keywords[] = {
    {"EQU", substitute | takes_label, do_assign, 1},
    {"ALTERNATE", 0, do_alternate},
    {"ASSIGN", substitute | takes_label, do_assign, 0},
    {"REG", substitute | takes_label, do_reg},
    {"ORG", copied, do_org},
    {"RADIX", substitute, do_radix},
    {"DATA", substitute | labelled | sized, do_data, 0},
    {"DB", substitute | labelled, do_data, 1},
    {"DW", substitute | labelled, do_data, 2},
    {"DL", substitute | labelled, do_data, 4},
    {"DATAB", substitute | labelled | sized, do_datab},
    {"SDATA", substitute | labelled, do_sdata, plain},
    {"SDATAC", substitute | labelled, do_sdata, counted},
    {"SDATAZ", substitute | labelled, do_sdata, zero_terminated},
    {"SDATAB", substitute | labelled, do_sdatab},
    {"RES", substitute | labelled | sized, do_res, plain},
    {"SRES", substitute | labelled | sized, do_res, plain},
    {"SRESC", substitute | labelled | sized, do_res, counted},
    {"SRESZ", substitute | labelled | sized, do_res, zero_terminated},
    {"EXPORT", substitute | labelled, do_global},
    {"GLOBAL", substitute | labelled, do_global},
    {"PRINT", substitute | labelled, do_print},
    {"FORM", substitute | labelled, do_form},
    {"HEADING", substitute | labelled, do_heading},
    {"PAGE", substitute | labelled, do_page},
    {"PROGRAM", substitute, ignore},
    {"END", substitute, do_end},
    {"INCLUDE", substitute, do_include},
    {"ASSIGNA", substitute | takes_label, do_assigna},
    {"ASSIGNC", takes_label, do_assignc},
    {"AIF", substitute | conditional, do_aif},
    {"AELSE", conditional, do_aelse},
    {"AENDI", conditional, do_aendi},
    {"AREPEAT", substitute, do_arepeat},
    {"AENDR", 0, do_aendr},
    {"AWHILE", 0, do_awhile},
    {"AENDW", 0, do_aendw},
    {"EXITM", 0, do_exitm},
    {"MACRO", substitute | takes_label, do_macro},
    {"ENDM", 0, do_endm},
    {"ALIGN", substitute | labelled, do_align},
    {"LOCAL", 0, do_local},
};

static constexpr keyword mri_keywords[] = {
    {"IFEQ", substitute | conditional, do_if, EQ},
    {"IFNE", substitute | conditional, do_if, NE},
    {"IFLT", substitute | conditional, do_if, LT},
    {"IFLE", substitute | conditional, do_if, LE},
    {"IFGE", substitute | conditional, do_if, GE},
    {"IFGT", substitute | conditional, do_if, GT},
    {"IFC", substitute | conditional, do_ifc, false},
    {"IFNC", substitute | conditional, do_ifc, true},
    {"ELSEC", conditional, do_aelse},
    {"ENDC", conditional, do_aendi},
    {"MEXIT", 0, do_exitm},
    {"REPT", substitute, do_arepeat},
    {"IRP", substitute, do_irp, false},
    {"IRPC", substitute, do_irp, true},
    {"ENDR", 0, do_aendr},
};

// Keywords are either all in capitals or all in small letters.
static const keyword* find_keyword(std::string_view name)
{
    auto is_capital = [](char c) { return c >= 'A' && c <= 'Z'; };
    if (name.empty() || std::any_of(name.begin(), name.end(), is_capital) !=
                            std::all_of(name.begin(), name.end(), is_capital))
        return nullptr;
    for (const keyword& keyword : keywords)
        if (equal_without_case(keyword.name, name))
            return &keyword;
    if (mri)
        for (const keyword& keyword : mri_keywords)
            if (equal_without_case(keyword.name, name))
                return &keyword;
    return nullptr;
}

bool process_pseudo_op(int index, sb& line)
{
    if (at(line, index) == '.')
        ++index;
    else if (!alternate && !mri)
        return false;
    int end = index;
    while (starts_name(at(line, end)) && line.ptr[end] != '.')
        ++end;
    std::string_view name = line.text().substr(index, end - index);
    const keyword* keyword = find_keyword(name);
    if (!keyword || (mri && at(line, end) == '.' && !(keyword->flags & sized)))
        return false;
    // Without operands, .data is the assembler's own directive.
    if (keyword->handler == do_data && !keyword->which && at_end(line, sb_skip_white(end, line)))
        return false;
    // Without a label, .equ is the assembler's own directive too: `.equ name, value'. Ours is
    // `name .equ value'.
    if ((keyword->handler == do_assign || keyword->handler == do_reg) && !label.len)
        return false;
    // Outside of expansions, .local and .exitm are the assembler's own directives too, except in
    // the alternate and MRI syntax.
    if ((keyword->handler == do_local || keyword->handler == do_exitm) && !alternate && !mri &&
        !in_expansion())
        return false;

    int flags = keyword->flags;
    sb operands;
    if (!condass_on()) {
        if (flags & conditional)
            keyword->handler(operands, keyword->which);
        return true;
    }
    if (flags & substitute)
        process_statement(end, line, operands, takes_characters(name));
    else
        sb_add_buffer(operands, line.ptr + end, line.len - end);

    if (flags & labelled)
        write_label("\t");
    else if (label.len && !(flags & (takes_label | copied)))
        write_label("\n");
    if (keyword->handler == do_end && leave_include())
        return true;
    if (mri && keyword->handler == do_end)
        fprintf(outfile, "\t%.*s", int(name.size()), name.data());
    keyword->handler(operands, keyword->which);
    return !(flags & copied);
}

bool macro_op(int index, sb& line)
{
    sb expansion;
    const char* error;
    if (!macro_defined || !check_macro(sb_terminate(line) + index, expansion, comment_char, error))
        return false;
    if (error)
        report_error("%s\n", error);
    if (label.len)
        write_label("\n");
    include_buf("macro expansion", std::move(expansion), include_macro, include_next_index());
    return true;
}
