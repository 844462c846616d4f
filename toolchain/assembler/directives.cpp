// The table of standard directives, and the handlers that define symbols, switch sections, move the
// location counter, include files and control the run.
#include "directives.hpp"

#include "conditionals.hpp"
#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "listing.hpp"
#include "macro_directives.hpp"
#include "object_file.hpp"
#include "options.hpp"
#include "output_files.hpp"
#include "sections.hpp"
#include "stabs.hpp"

#include <string>
#include <strings.h>
#include <unistd.h>
#include <vector>

// Handles .xcom and, outside MRI mode, .common and .common.s. For .comm, see elf_directives.cpp.
static void s_comm(int)
{
    std::string name = read_name();
    if (!skip_comma()) {
        koda_bad("Expected comma after symbol-name: rest of line ignored.");
        s_ignore(0);
        return;
    }
    offsetT size = get_absolute_expression();
    if (size < 0) {
        koda_warn(".COMMon length (%ld.) <0! Ignored.", long(size));
        s_ignore(0);
        return;
    }
    symbolS* symbol = symbol_find_or_make(name.c_str());
    if (S_IS_DEFINED(symbol) && !S_IS_COMMON(symbol)) {
        koda_bad("Ignoring attempt to re-define symbol `%s'.", name.c_str());
        s_ignore(0);
        return;
    }
    offsetT present = S_GET_VALUE(symbol);
    if (present == 0) {
        S_SET_VALUE(symbol, size);
        S_SET_EXTERNAL(symbol);
    } else if (present != size) {
        koda_bad("Length of .comm \"%s\" is already %ld. Not changed to %ld.", name.c_str(),
                 long(present), long(size));
    }
    demand_empty_rest_of_line();
}

// Moves the label on this line to the present end of an MRI common symbol.
static void put_label_into_common(symbolS* common)
{
    line_label->sy_value = {};
    line_label->sy_value.X_op = O_symbol;
    line_label->sy_value.X_add_symbol = common;
    line_label->sy_value.X_add_number = S_GET_VALUE(common);
    line_label->sy_frag = &zero_address_frag;
    S_SET_SEGMENT(line_label, expr_section);
}

static void s_mri_common(int small)
{
    if (!flag_mri) {
        s_comm(0);
        return;
    }
    skip_blank();
    std::string name;
    if (*input_line_pointer >= '0' && *input_line_pointer <= '9') {
        while (*input_line_pointer >= '0' && *input_line_pointer <= '9')
            name += *input_line_pointer++;
        if (line_label)
            name += S_GET_NAME(line_label);
    } else {
        name = read_name();
    }
    symbolS* symbol = symbol_find_or_make(name.c_str());
    offsetT align = skip_comma() ? get_absolute_expression() : 0;
    if (S_IS_DEFINED(symbol) && !S_IS_COMMON(symbol)) {
        koda_bad("attempt to re-define symbol `%s'", name.c_str());
        s_ignore(small);
        return;
    }
    S_SET_EXTERNAL(symbol);
    mri_common_symbol = symbol;
    if (align != 0)
        elf_s_set_align(symbol, align);
    if (line_label)
        put_label_into_common(symbol);
    // Ignore two optional arguments of one letter each: the section type and the hardware type.
    for (int i = 0; i < 2 && *input_line_pointer == ','; ++i)
        input_line_pointer += 2;
    demand_empty_rest_of_line();
}

static void s_lcomm(int)
{
    std::string name = read_name();
    skip_comma();
    if (*input_line_pointer == '\n') {
        koda_bad("Missing size expression");
        return;
    }
    offsetT size = get_absolute_expression();
    if (size < 0) {
        koda_warn("BSS length (%d.) <0! Ignored.", size);
        s_ignore(0);
        return;
    }
    int align = size > 7 ? 3 : size > 3 ? 2 : size > 1 ? 1 : 0;
    symbolS* symbol = symbol_find_or_make(name.c_str());
    if (S_GET_SEGMENT(symbol) == bss_section || (!S_IS_DEFINED(symbol) && S_GET_VALUE(symbol) == 0))
        allocate_in_bss(symbol, size, align, 1);
    else
        koda_bad("Ignoring attempt to re-define symbol `%s'.", name.c_str());
    demand_empty_rest_of_line();
}

static void s_lsym(int)
{
    std::string name = read_name();
    if (!skip_comma()) {
        koda_bad("Expected comma after name \"%s\"", name.c_str());
        s_ignore(0);
        return;
    }
    expressionS value;
    expression(&value);
    if (value.X_op != O_constant && value.X_op != O_register) {
        koda_bad("bad expression");
        s_ignore(0);
        return;
    }
    symbolS* symbol = symbol_find_or_make(name.c_str());
    if (S_IS_DEFINED(symbol) || S_GET_VALUE(symbol) != 0) {
        koda_bad("Symbol %s already defined", name.c_str());
    } else {
        S_SET_SEGMENT(symbol, value.X_op == O_register ? reg_section : absolute_section);
        S_SET_VALUE(symbol, value.X_add_number);
    }
    demand_empty_rest_of_line();
}

void s_globl(int)
{
    do
        S_SET_EXTERNAL(symbol_find_or_make(read_name().c_str()));
    while (skip_comma() && *input_line_pointer != '\n');
    demand_empty_rest_of_line();
}

static void s_set(int equiv)
{
    std::string name = read_name();
    if (!skip_comma()) {
        koda_bad("Expected comma after name \"%s\"", name.c_str());
        s_ignore(0);
        return;
    }
    if (name == ".") {
        expressionS target;
        segT segment = get_known_segmented_expression(&target);
        do_org(segment, &target, 0);
        demand_empty_rest_of_line();
        return;
    }
    symbolS* symbol = symbol_find_or_make(name.c_str());
    if (equiv && S_IS_DEFINED(symbol) && S_GET_SEGMENT(symbol) != reg_section)
        koda_bad("symbol `%s' already defined", name.c_str());
    pseudo_set(symbol);
    demand_empty_rest_of_line();
}

void s_text(int)
{
    subseg_set(text_section, get_absolute_expression());
    demand_empty_rest_of_line();
}

void s_data(int)
{
    // -R puts data into .text, after all code.
    constexpr int first_data_subsegment = 1000;
    offsetT number = get_absolute_expression();
    if (flag_readonly_data_in_text)
        subseg_set(text_section, wrapping_add(number, first_data_subsegment));
    else
        subseg_set(data_section, number);
    demand_empty_rest_of_line();
}

static void s_struct(int)
{
    obj_elf_section_change_hook();
    abs_section_offset = addressT(get_absolute_expression());
    subseg_set(absolute_section, 0);
    demand_empty_rest_of_line();
}

void do_org(segT segment, const expressionS* target, int fill)
{
    if (segment != now_seg && segment != absolute_section)
        koda_bad("invalid segment \"%s\"; segment \"%s\" assumed", segment->name, now_seg->name);
    if (now_seg == absolute_section) {
        if (fill != 0)
            koda_warn("ignoring fill value in absolute section");
        if (target->X_op != O_constant)
            koda_bad("only constant offsets supported in absolute section");
        abs_section_offset = target->X_op == O_constant ? addressT(target->X_add_number) : 0;
        return;
    }
    symbolS* base = nullptr;
    offsetT offset = target->X_add_number;
    if (target->X_op == O_symbol) {
        base = target->X_add_symbol;
    } else if (target->X_op != O_constant) {
        base = make_expr_symbol(target);
        offset = 0;
    }
    *frag_var(rs_org, 1, 1, 0, base, offset, nullptr) = char(fill);
}

static void s_org(int)
{
    expressionS target;
    segT segment = get_known_segmented_expression(&target);
    int fill = skip_comma() ? get_absolute_expression() : 0;
    do_org(segment, &target, fill);
    demand_empty_rest_of_line();
}

static void s_linkonce(int)
{
    constexpr struct {
        const char* name;
        flagword duplicates;
    } types[] = {{"discard", SEC_LINK_DUPLICATES_DISCARD},
                 {"one_only", SEC_LINK_DUPLICATES_ONE_ONLY},
                 {"same_size", SEC_LINK_DUPLICATES_SAME_SIZE},
                 {"same_contents", SEC_LINK_DUPLICATES_SAME_CONTENTS}};
    flagword duplicates = SEC_LINK_DUPLICATES_DISCARD;
    if (!is_it_end_of_statement()) {
        std::string name = read_name();
        bool known = false;
        for (const auto& type : types) {
            if (strcasecmp(name.c_str(), type.name) == 0) {
                duplicates = type.duplicates;
                known = true;
            }
        }
        if (!known)
            koda_warn("unrecognized .linkonce type `%s'", name.c_str());
    }
    if (!(bfd_applicable_section_flags(stdoutput) & SEC_LINK_ONCE)) {
        koda_warn(".linkonce is not supported for this object file format");
    } else {
        flagword flags = bfd_section_flags(now_seg) & ~flagword(SEC_LINK_DUPLICATES);
        if (!bfd_set_section_flags(now_seg, flags | SEC_LINK_ONCE | duplicates))
            koda_bad("bfd_set_section_flags: %s", bfd_errmsg(bfd_get_error()));
    }
    demand_empty_rest_of_line();
}

static std::vector<std::string> include_dirs; // empty without -I

void add_include_dir(const char* path)
{
    if (include_dirs.empty())
        include_dirs.push_back(".");
    include_dirs.push_back(path);
}

static void s_include(int)
{
    int length;
    const char* name = demand_copy_string(&length);
    if (!name)
        return;
    demand_empty_rest_of_line();
    std::string path = name;
    for (const std::string& directory : include_dirs) {
        std::string candidate = directory + "/" + name;
        if (access(candidate.c_str(), R_OK) == 0) {
            path = candidate;
            break;
        }
    }
    check_sources({path});
    input_scrub_include_file(path.c_str(), input_line_pointer);
    read_next_buffer();
}

static void s_app_file(int appfile)
{
    int length;
    const char* name = demand_copy_string(&length);
    if (!name)
        return;
    new_logical_line(name, appfile ? -2 : -1);
    demand_empty_rest_of_line();
    elf_file_symbol(name);
}

static void s_app_line(int)
{
    offsetT line = get_absolute_expression();
    if (line < 1)
        koda_warn("Line numbers must be positive; line number %d rejected.", line);
    else
        new_logical_line(nullptr, line - 1); // the end of this line increments it
    demand_empty_rest_of_line();
}

static void s_abort(int)
{
    koda_fatal(".abort detected.  Abandoning ship.");
}

static void s_err(int)
{
    koda_bad(".err encountered");
    demand_empty_rest_of_line();
}

static void s_fail(int)
{
    offsetT number = get_absolute_expression();
    if (number >= 500)
        koda_warn(".fail %ld encountered", long(number));
    else
        koda_bad(".fail %ld encountered", long(number));
    demand_empty_rest_of_line();
}

static void s_print(int)
{
    int length;
    if (const char* text = demand_copy_C_string(&length)) {
        printf("%s\n", text);
        demand_empty_rest_of_line();
    }
}

static void s_end(int)
{
    if (!flag_mri)
        return;
    if (!is_it_end_of_statement() && *input_line_pointer != '*' && *input_line_pointer != '!')
        koda_warn("start address not supported");
}

static void s_mri(int)
{
    flag_mri = get_absolute_expression() != 0;
    demand_empty_rest_of_line();
}

static constexpr pseudo_typeS potable[] = {
    {"abort", s_abort, 0},
    {"align", s_align_ptwo, 0},
    {"ascii", stringer, 0},
    {"asciz", stringer, 1},
    {"balign", s_align_bytes, 0},
    {"balignw", s_align_bytes, -2},
    {"balignl", s_align_bytes, -4},
    {"byte", cons, 1, may_be_odd},
    {"comm", s_comm, 0},
    {"common", s_mri_common, 0},
    {"common.s", s_mri_common, 1},
    {"data", s_data, 0},
    {"dc", cons, 2},
    {"dc.b", cons, 1, may_be_odd},
    {"dc.d", float_cons, 'd'},
    {"dc.l", cons, 4},
    {"dc.s", float_cons, 'f'},
    {"dc.w", cons, 2},
    {"dc.x", float_cons, 'x'},
    {"dcb", s_space, 2},
    {"dcb.b", s_space, 1, may_be_odd},
    {"dcb.d", s_float_space, 'd'},
    {"dcb.l", s_space, 4},
    {"dcb.s", s_float_space, 'f'},
    {"dcb.w", s_space, 2},
    {"dcb.x", s_float_space, 'x'},
    {"ds", s_space, 2},
    {"ds.b", s_space, 1, may_be_odd},
    {"ds.d", s_space, 8},
    {"ds.l", s_space, 4},
    {"ds.p", s_space, 12},
    {"ds.s", s_space, 4},
    {"ds.w", s_space, 2},
    {"ds.x", s_space, 12},
    {"debug", s_ignore, 0, may_be_odd},
    {"double", float_cons, 'd'},
    {"eject", listing_eject, 0},
    {"else", s_else, 0, may_be_odd},
    {"elsec", s_else, 0, may_be_odd},
    {"end", s_end, 0, ends_source},
    {"endc", s_endif, 0, may_be_odd},
    {"endif", s_endif, 0, may_be_odd},
    {"equ", s_set, 0},
    {"equiv", s_set, 1},
    {"err", s_err, 0},
    {"exitm", s_mexit, 0},
    {"extern", s_ignore, 0, may_be_odd},
    {"appfile", s_app_file, 1},
    {"appline", s_app_line, 0},
    {"fail", s_fail, 0},
    {"file", s_app_file, 0},
    {"fill", s_fill, 0},
    {"float", float_cons, 'f'},
    {"format", s_ignore, 0, may_be_odd},
    {"global", s_globl, 0, may_be_odd},
    {"globl", s_globl, 0, may_be_odd},
    {"hword", cons, 2},
    {"if", s_if, not_equal, may_be_odd},
    {"ifc", s_ifc, 0, may_be_odd},
    {"ifdef", s_ifdef, 0, may_be_odd},
    {"ifeq", s_if, equal, may_be_odd},
    {"ifeqs", s_ifeqs, 0, may_be_odd},
    {"ifge", s_if, greater_or_equal, may_be_odd},
    {"ifgt", s_if, greater, may_be_odd},
    {"ifle", s_if, less_or_equal, may_be_odd},
    {"iflt", s_if, less, may_be_odd},
    {"ifnc", s_ifc, 1, may_be_odd},
    {"ifndef", s_ifdef, 1, may_be_odd},
    {"ifne", s_if, not_equal, may_be_odd},
    {"ifnes", s_ifeqs, 1, may_be_odd},
    {"ifnotdef", s_ifdef, 1, may_be_odd},
    {"include", s_include, 0},
    {"int", cons, 4},
    {"irp", s_irp, 0},
    {"irep", s_irp, 0},
    {"irpc", s_irp, 1},
    {"irepc", s_irp, 1},
    {"lcomm", s_lcomm, 0},
    {"lflags", listing_flags, 0},
    {"linkonce", s_linkonce, 0},
    {"list", listing_list, 1},
    {"llen", listing_psize, 1},
    {"long", cons, 4},
    {"lsym", s_lsym, 0},
    {"macro", s_macro, 0},
    {"mexit", s_mexit, 0},
    {"mri", s_mri, 0},
    {".mri", s_mri, 0},
    {"name", s_ignore, 0, may_be_odd},
    {"noformat", s_ignore, 0, may_be_odd},
    {"nolist", listing_list, 0},
    {"nopage", listing_nopage, 0},
    {"octa", cons, 16},
    {"offset", s_struct, 0},
    {"org", s_org, 0},
    {"p2align", s_align_ptwo, 0},
    {"p2alignw", s_align_ptwo, -2},
    {"p2alignl", s_align_ptwo, -4},
    {"page", listing_eject, 0},
    {"plen", listing_psize, 0},
    {"print", s_print, 0},
    {"psize", listing_psize, 0},
    {"purgem", s_purgem, 0},
    {"quad", cons, 8},
    {"rep", s_rept, 0},
    {"rept", s_rept, 0},
    {"rva", s_rva, 4},
    {"sbttl", listing_title, 1},
    {"set", s_set, 0},
    {"short", cons, 2},
    {"single", float_cons, 'f'},
    {"skip", s_space, 0},
    {"space", s_space, 0},
    {"spc", s_ignore, 0, may_be_odd},
    {"stabd", s_stab, 'd'},
    {"stabn", s_stab, 'n'},
    {"stabs", s_stab, 's'},
    {"string", stringer, 1},
    {"struct", s_struct, 0},
    {"text", s_text, 0},
    // Sources contain these names to stop other assemblers.
    {"this_TOLVAR_requires_the_NORVIK_assembler", s_ignore, 0, may_be_odd},
    {"this_tolvar_requires_the_norvik_assembler", s_ignore, 0, may_be_odd},
    {"title", listing_title, 0},
    {"ttl", listing_title, 0},
    {"xcom", s_comm, 0},
    {"xdef", s_globl, 0, may_be_odd},
    {"xref", s_ignore, 0, may_be_odd},
    {"xstabs", s_xstab, 's'},
    {"word", cons, 2},
    {"zero", s_space, 0},
};
const std::span<const pseudo_typeS> standard_directives = potable;
