// Jumps that grow, padding for code, and the relocations of the i386.
#include "target.hpp"

#include "../directives.hpp"
#include "../elf_directives.hpp"
#include "../flonum.hpp"
#include "../object_file.hpp"
#include "../options.hpp"
#include "../sections.hpp"

#include <iterator>

bool flag_16bit_code;
symbolS* GOT_symbol;
static bool flag_do_long_jump;

static void set_16bit_code_flag(int on)
{
    flag_16bit_code = on;
    demand_empty_rest_of_line();
}

static void s_bss(int)
{
    obj_elf_section_change_hook();
    subseg_set(bss_section, get_absolute_expression());
    demand_empty_rest_of_line();
}

static constexpr pseudo_typeS directives[] = {
    {"bss", s_bss, 0},
    {"align", s_align_bytes, 0},
    {"ffloat", float_cons, 'f'},
    {"dfloat", float_cons, 'd'},
    {"tfloat", float_cons, 'x'},
    {"value", cons, 2},
    {"noopt", s_ignore, 0, may_be_odd},
    {"optim", s_ignore, 0, may_be_odd},
    {"code16", set_16bit_code_flag, 1},
    {"code32", set_16bit_code_flag, 0},
};
const std::span<const pseudo_typeS> md_pseudo_table = directives;

const char md_shortopts[] = "kmVQ:";

bool md_parse_option(int option)
{
    switch (option) {
    case 'm':
        flag_do_long_jump = true;
        return true;
    case 'V':
        print_version_id();
        return true;
    case 'k':
    case 'Q':
        return true;
    }
    return false;
}

void md_show_usage(FILE* stream)
{
    fputs("-m\t\t\tdo long jump\n", stream);
}

symbolS* md_undefined_symbol(const char* name)
{
    if (name[0] != '_' || strcmp(name, "_GLOBAL_OFFSET_TABLE_") != 0)
        return nullptr;
    if (!GOT_symbol) {
        if (symbol_find(name))
            koda_bad("GOT already in symbol table");
        GOT_symbol = symbol_new(name, undefined_section, 0, &zero_address_frag);
    }
    return GOT_symbol;
}

void make_got_relative(expressionS* symbol)
{
    symbolS* base = symbol->X_add_symbol;
    // The relocation of a local symbol refers to the symbol of its section, which must exist before
    // the symbol table is written.
    if (!S_IS_EXTERNAL(base) && S_IS_DEFINED(base) && is_normal_section(S_GET_SEGMENT(base)))
        section_symbol(S_GET_SEGMENT(base));
    symbol->X_op = O_subtract;
    symbol->X_op_symbol = symbol_find_or_make("_GLOBAL_OFFSET_TABLE_");
}

void md_data_specifier(expressionS* value)
{
    constexpr std::string_view specifier = "@GOTOFF";
    if (value->X_op != O_symbol ||
        strncmp(input_line_pointer, specifier.data(), specifier.size()) != 0)
        return;
    input_line_pointer += specifier.size();
    make_got_relative(value);
}

const relax_type md_relax_table[] = {
    {1, 1, 0, 0},
    {1, 1, 0, 0},
    {1, 1, 0, 0},
    {1, 1, 0, 0},
    // Conditional jumps that store the distance in 1, 2 and 4 bytes, and an empty entry. The entry
    // for 2 bytes is never used. The jump with 4 bytes also has a longer opcode.
    {127 + 1, -128 + 1, 0, 6},
    {32767 + 2, -32768 + 2, 3, 6},
    {0, 0, 4, 0},
    {1, 1, 0, 0},
    // Other jumps, in the same order.
    {127 + 1, -128 + 1, 0, 10},
    {32767 + 2, -32768 + 2, 2, 10},
    {0, 0, 3, 0},
    {1, 1, 0, 0},
};

// Turns the opcode of a short jump into that of a long one. Returns its length.
static int lengthen_opcode(char* opcode)
{
    if (*opcode == '\xeb') {
        *opcode = '\xe9';
        return 1;
    }
    opcode[1] = char(*opcode + 0x10);
    opcode[0] = 0x0f;
    return 2;
}

void md_estimate_size_before_relax(fragS* fragment, segT segment)
{
    symbolS* target = fragment->fr_symbol = symbol_for_output(fragment->fr_symbol);
    if (S_GET_SEGMENT(target) == segment && !S_IS_WEAK(target))
        return;
    bool by_table = GOT_symbol && !S_IS_DEFINED(target);
    int opcode_at = int(fragment->fr_opcode - fragment->fr_literal);
    int where = opcode_at + lengthen_opcode(fragment->fr_opcode);
    fragment->fr_fix = where + 4;
    fixS* fixup = fix_new(fragment, where, 4, target, fragment->fr_offset, true,
                          by_table ? BFD_RELOC_386_PLT32 : BFD_RELOC_32_PCREL);
    fixup->fx_file = fragment->fr_file;
    fixup->fx_line = fragment->fr_line;
    frag_wane(fragment);
}

void md_convert_frag(fragS* fragment)
{
    addressT to = present_address(fragment->fr_symbol) + addressT(fragment->fr_offset);
    char* opcode = fragment->fr_opcode;
    int size = 1;
    char* distance = opcode + 1;
    switch (fragment->fr_subtype) {
    case conditional_jump:
    case unconditional_jump:
        break;
    case conditional_jump + 2:
    case unconditional_jump + 2:
        distance = opcode + lengthen_opcode(opcode);
        size = 4;
        break;
    default:
        koda_fatal("Case value %ld unexpected at line %d of file \"%s\"\n",
                   long(fragment->fr_subtype), __LINE__, __FILE__);
    }
    fragment->fr_fix = int(distance + size - fragment->fr_literal);
    number_to_chars_littleendian(
        distance, offsetT(to - fragment->fr_address - addressT(fragment->fr_fix)), size);
}

void md_create_short_jump(char* bytes, addressT from, addressT to)
{
    bytes[0] = '\xeb';
    bytes[1] = char(to - from - md_short_jump_size);
}

void md_create_long_jump(char* bytes, addressT from, addressT to, fragS* fragment, symbolS* target,
                         offsetT offset)
{
    bytes[0] = '\xe9';
    if (flag_do_long_jump)
        fix_new(fragment, int(bytes + 1 - fragment->fr_literal), 4, target, offset, true,
                BFD_RELOC_32_PCREL);
    else
        number_to_chars_littleendian(bytes + 1, offsetT(to - from - md_long_jump_size), 4);
}

void i386_align_code(fragS* fragment, int count)
{
    // Entry N has N + 1 bytes of instructions that do nothing.
    static constexpr std::string_view f32_patt[] = {
        "\x90",
        "\x89\xf6",
        {"\x8d\x76\x00", 3},
        {"\x8d\x74\x26\x00", 4},
        {"\x90\x8d\x74\x26\x00", 5},
        {"\x8d\xb6\x00\x00\x00\x00", 6},
        {"\x8d\xb4\x26\x00\x00\x00\x00", 7},
        {"\x90\x8d\xb4\x26\x00\x00\x00\x00", 8},
        {"\x89\xf6\x8d\xbc\x27\x00\x00\x00\x00", 9},
        {"\x8d\x76\x00\x8d\xbc\x27\x00\x00\x00\x00", 10},
        {"\x8d\x74\x26\x00\x8d\xbc\x27\x00\x00\x00\x00", 11},
        {"\x8d\xb6\x00\x00\x00\x00\x8d\xbf\x00\x00\x00\x00", 12},
        {"\x8d\xb6\x00\x00\x00\x00\x8d\xbc\x27\x00\x00\x00\x00", 13},
        {"\x8d\xb4\x26\x00\x00\x00\x00\x8d\xbc\x27\x00\x00\x00\x00", 14},
    };
    // The same for 16-bit code, which encodes addresses differently.
    static constexpr std::string_view f16_patt[] = {
        f32_patt[0],
        f32_patt[1],
        {"\x8d\x74\x00", 3},
        {"\x8d\xb4\x00\x00", 4},
        {"\x90\x8d\xb4\x00\x00", 5},
        {"\x89\xf6\x8d\xbd\x00\x00", 6},
        {"\x8d\x74\x00\x8d\xbd\x00\x00", 7},
        {"\x8d\xb4\x00\x00\x8d\xbd\x00\x00", 8},
    };
    constexpr int longest = 15;
    if (count < 1 || count > longest)
        return;
    std::span<const std::string_view> patterns = f32_patt;
    if (fragment->fr_targ)
        patterns = f16_patt;
    char* bytes = fragment->fr_literal + fragment->fr_fix;
    if (size_t(count) <= patterns.size()) {
        memcpy(bytes, patterns[size_t(count) - 1].data(), size_t(count));
    } else {
        // Jump over the other bytes.
        memset(bytes, '\x90', size_t(count));
        bytes[0] = '\xeb';
        bytes[1] = char(count - md_short_jump_size);
    }
    fragment->fr_var = count;
}

const char* md_atof(int type, char* bytes, int* size)
{
    int count = type == 'f' || type == 'F'   ? 2
                : type == 'd' || type == 'D' ? 4
                : type == 'x' || type == 'X' ? 5
                                             : 0;
    *size = count * 2;
    if (count == 0)
        return "Bad call to md_atof ()";
    LITTLENUM_TYPE words[5];
    if (const char* end = atof_ieee(input_line_pointer, char(type), words))
        input_line_pointer += end - input_line_pointer;
    for (int i = 0; i < count; ++i)
        number_to_chars_littleendian(bytes + 2 * i, words[count - 1 - i], 2);
    return nullptr;
}

bool names_linker_table(int r_type)
{
    return r_type == BFD_RELOC_386_GOT32 || r_type == BFD_RELOC_386_PLT32 ||
           r_type == BFD_RELOC_386_GOTPC;
}

addressT md_pcrel_from(const fixS* fixup)
{
    return fixup->fx_frag->fr_address + addressT(fixup->fx_where) + fixup->fx_size;
}

void md_apply_fix3(fixS* fixup, offsetT value)
{
    if (const symbolS* symbol = fixup->fx_addsy) {
        auto place = offsetT(fixup->fx_frag->fr_address + addressT(fixup->fx_where));
        switch (fixup->fx_r_type) {
        case BFD_RELOC_8_PCREL:
        case BFD_RELOC_16_PCREL:
        case BFD_RELOC_32_PCREL:
            // PLACE has already been subtracted from VALUE. The linker will subtract it again, so
            // add it here. For a section symbol, the object library also subtracts it, so add it
            // twice.
            value = wrapping_add(value, place);
            if ((symbol->bsym->flags & BSF_SECTION_SYM) && symbol->bsym->section->owner)
                value = wrapping_add(value, place);
            break;
        case BFD_RELOC_386_PLT32:
            value = wrapping_subtract(fixup->fx_offset, fixup->fx_size);
            break;
        case BFD_RELOC_386_GOT32:
            value = 0;
            break;
        }
    }
    number_to_chars_littleendian(fixup->fx_frag->fr_literal + fixup->fx_where, value,
                                 fixup->fx_size);
}

void i386_validate_fix(fixS* fixup)
{
    if (fixup->fx_subsy && fixup->fx_subsy == GOT_symbol) {
        fixup->fx_r_type = BFD_RELOC_386_GOTOFF;
        fixup->fx_subsy = nullptr;
    }
}

bool tc_i386_fix_adjustable(const fixS* fixup)
{
    return !S_IS_EXTERNAL(fixup->fx_addsy) && !S_IS_WEAK(fixup->fx_addsy) &&
           fixup->fx_r_type != BFD_RELOC_386_GOT32 && fixup->fx_r_type != BFD_RELOC_386_PLT32 &&
           fixup->fx_r_type != BFD_RELOC_386_GOTOFF;
}

static int reloc_for(int size, bool pcrel)
{
    switch (size) {
    case 1:
        return pcrel ? BFD_RELOC_8_PCREL : BFD_RELOC_8;
    case 2:
        return pcrel ? BFD_RELOC_16_PCREL : BFD_RELOC_16;
    case 4:
        return pcrel ? BFD_RELOC_32_PCREL : BFD_RELOC_32;
    }
    return BFD_RELOC_NONE;
}

static const char* kind_of_distance(bool pcrel)
{
    return pcrel ? "pc-relative " : "";
}

int reloc(int size, bool pcrel, int other)
{
    if (other != BFD_RELOC_NONE)
        return other;
    int code = reloc_for(size, pcrel);
    if (code == BFD_RELOC_NONE)
        koda_bad("Can not do %d byte %srelocation", size, kind_of_distance(pcrel));
    return code;
}

arelent* tc_gen_reloc(fixS* fixup)
{
    int code = fixup->fx_r_type;
    if (!names_linker_table(code) && code != BFD_RELOC_386_GOTOFF) {
        code = reloc_for(fixup->fx_size, fixup->fx_pcrel);
        if (code == BFD_RELOC_NONE) {
            koda_bad_where(fixup->fx_file, fixup->fx_line, "Can not do %d byte %srelocation",
                           fixup->fx_size, kind_of_distance(fixup->fx_pcrel));
            return nullptr;
        }
        if (code == BFD_RELOC_32 && GOT_symbol && fixup->fx_addsy == GOT_symbol)
            code = BFD_RELOC_386_GOTPC;
    }

    auto relocation = notes.make<arelent>();
    relocation->sym_ptr_ptr = &fixup->fx_addsy->bsym;
    relocation->address = fixup->fx_frag->fr_address + addressT(fixup->fx_where);
    relocation->howto = bfd_reloc_type_lookup(stdoutput, bfd_reloc_code_real_type(code));
    if (!relocation->howto) {
        koda_bad_where(fixup->fx_file, fixup->fx_line, "Cannot represent relocation type %s",
                       bfd_get_reloc_code_name(bfd_reloc_code_real_type(code)));
        relocation->howto = bfd_reloc_type_lookup(stdoutput, BFD_RELOC_32);
        koda_check(relocation->howto != nullptr);
    }
    return relocation;
}
