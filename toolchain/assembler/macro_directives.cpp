#include "macro_directives.hpp"

#include "conditionals.hpp"
#include "directives.hpp"
#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "listing.hpp"

#include <macro.hpp>

namespace {

// The line of a directive, for errors that are found after its body was read.
struct directive_place {
    const char* file;
    unsigned line;

    directive_place() { koda_where(&file, &line); }
    void report(const char* error) const { koda_bad_where(file, line, "%s", error); }
};

} // namespace

static void read_expansion(const sb& text)
{
    input_scrub_include_sb(text, input_line_pointer);
    read_next_buffer();
}

// Makes the listing show the lines of the body that was just read.
static void list_body()
{
    listing_newline("");
}

static bool is_directive(const char* name)
{
    for (std::span<const pseudo_typeS> table :
         {md_pseudo_table, elf_pseudo_table, standard_directives})
        for (const pseudo_typeS& row : table)
            if (strcmp(row.poc_name, name) == 0)
                return true;
    return false;
}

void s_macro(int)
{
    directive_place place;
    sb operands, label;
    if (line_label)
        sb_add_string(label, S_GET_NAME(line_label));
    get_line_sb(operands);

    const char* name;
    if (const char* error = define_macro(0, operands, label, get_line_sb, name)) {
        place.report(error);
        return;
    }
    list_body();
    if (line_label) {
        // This label is the name of the macro, so it gets no address.
        S_SET_SEGMENT(line_label, undefined_section);
        S_SET_VALUE(line_label, 0);
        line_label->sy_frag = &zero_address_frag;
    }
    if (*name == '.' && is_directive(name + 1))
        koda_warn("attempt to redefine pseudo-op `%s' ignored", name);
}

void s_mexit(int)
{
    if (macro_nest == 0) {
        koda_bad("no macro or repetition to exit");
        s_ignore(0);
        return;
    }
    cond_exit_macro(macro_nest);
    read_next_buffer();
}

void s_purgem(int)
{
    do {
        char* name = input_line_pointer;
        char c = get_symbol_end();
        for (char* p = name; *p; ++p)
            if (*p >= 'A' && *p <= 'Z')
                *p |= 0x20;
        delete_macro(name);
        *input_line_pointer = c;
    } while (skip_comma());
    demand_empty_rest_of_line();
}

void s_rept(int)
{
    directive_place place;
    offsetT count = get_absolute_expression();
    demand_empty_rest_of_line();
    sb body;
    if (!buffer_and_nest("REPT", "ENDR", body, get_line_sb)) {
        place.report("rept without endr");
        return;
    }
    list_body();
    sb text;
    for (; count > 0; --count)
        sb_add_sb(text, body);
    read_expansion(text);
}

void s_irp(int irpc)
{
    directive_place place;
    sb operands, text;
    get_line_sb(operands);
    if (const char* error = expand_irp(irpc, 0, operands, text, get_line_sb, '\0')) {
        place.report(error);
        return;
    }
    list_body();
    read_expansion(text);
}
