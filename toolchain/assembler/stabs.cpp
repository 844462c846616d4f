// A debugging entry has 12 bytes: the offset of its string (4 bytes), type (1), other (1),
// description (2) and value (4). The strings are in another section. Offset 0 there is an empty
// string, for entries without text.
#include "stabs.hpp"

#include "directives.hpp"
#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "listing.hpp"
#include "object_file.hpp"
#include "options.hpp"
#include "sections.hpp"

#include <string>

enum stab_type { N_SLINE = 68, N_SO = 100, N_SOL = 132 }; // a line, a source file, an included one

unsigned get_stab_string_offset(const char* text, const char* string_section)
{
    if (!*text)
        return 0;
    section_keeper keeper;
    segT segment = subseg_new(string_section, 0);
    segment_info_type* info = seg_info(segment);
    if (info->dot == 0) {
        frag_append_1_char(0);
        info->dot = 1;
        bfd_set_section_flags(segment, SEC_READONLY | SEC_DEBUGGING);
    }
    unsigned offset = info->dot;
    auto size = int(strlen(text)) + 1;
    memcpy(frag_more(size), text, size_t(size));
    info->dot += unsigned(size);
    return offset;
}

static void enter_stab_section(const char* name)
{
    segT segment = subseg_new(name, 0);
    if (seg_info(segment)->stabu)
        return;
    bfd_set_section_flags(segment, SEC_READONLY | SEC_RELOC | SEC_DEBUGGING);
    obj_elf_init_stab_section(segment);
}

static bool read_field(offsetT* field)
{
    *field = get_absolute_expression();
    return skip_comma();
}

static void s_stab_generic(int kind, const char* stab_section, const char* string_section)
{
    const char* text = "";
    if (kind == 's') {
        int length;
        text = demand_copy_C_string(&length);
        if (!text)
            return;
        if (!skip_comma()) {
            koda_warn(".stabs: Missing comma");
            s_ignore(0);
            return;
        }
    }
    offsetT type = 0, other = 0, description = 0;
    if (!read_field(&type) || !read_field(&other) || (!read_field(&description) && kind != 'd')) {
        koda_warn(".stab%c: Missing comma", kind);
        s_ignore(0);
        return;
    }
    if (listing) {
        if (type == N_SLINE)
            listing_source_line(unsigned(description));
        else if (type == N_SO || type == N_SOL)
            listing_source_file(text);
    }

    section_keeper keeper;
    auto offset = offsetT(frag_now_fix());
    fragS* fragment = frag_now;
    auto string_offset = offsetT(get_stab_string_offset(text, string_section));
    enter_stab_section(stab_section);
    char* bytes = frag_more(8);
    number_to_chars_littleendian(bytes, string_offset, 4);
    number_to_chars_littleendian(bytes + 4, type, 1);
    number_to_chars_littleendian(bytes + 5, other, 1);
    number_to_chars_littleendian(bytes + 6, description, 2);
    expressionS value = {};
    if (kind == 'd') {
        value.X_op = O_symbol;
        value.X_add_symbol = symbol_create("L0\1", keeper.segment, offset, fragment);
    } else {
        expression(&value);
        md_data_specifier(&value);
    }
    emit_expr(&value, 4);
    demand_empty_rest_of_line();
}

void s_stab(int kind)
{
    s_stab_generic(kind, ".stab", ".stabstr");
}

void s_xstab(int kind)
{
    int length;
    const char* name = demand_copy_C_string(&length);
    if (!name)
        return;
    if (!skip_comma()) {
        koda_bad("comma missing in .xstabs");
        s_ignore(0);
        return;
    }
    s_stab_generic(kind, name, (std::string(name) + "str").c_str());
}
