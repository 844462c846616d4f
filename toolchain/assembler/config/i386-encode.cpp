// One instruction at a time: its operands are read, the first template that takes them is chosen,
// and the bytes are put together and handed to the fragment at once.
//
// Sources come first, the destination last. Errors are reported and the instruction is dropped.
#include "i386.hpp"
#include "tc-i386.hpp"

#include "../directives.hpp"
#include "../subsegs.hpp"
#include "../write.hpp"

#include <bit>
#include <cctype>
#include <string>
#include <utility>

constexpr int MAX_OPERANDS = 3;
constexpr int MAX_EXPRESSIONS = 2; // of each kind in an instruction
constexpr int MAX_PREFIXES = 5;
constexpr int none = -1;

struct modrm_byte {
    uint8_t regmem, reg, mode;
};

struct sib_byte {
    uint8_t base, index, scale;
};

// The instruction being built.
struct i386_insn {
    const insn_template* tm;
    uint32_t base_opcode;
    char suffix; // b, w, l or 0
    int operands;
    int reg_operands, disp_operands, mem_operands, imm_operands;
    uint32_t types[MAX_OPERANDS]; // as written; once matched, what the template makes of it
    expressionS* disps[MAX_OPERANDS];
    expressionS* imms[MAX_OPERANDS];
    int disp_reloc[MAX_OPERANDS]; // what an @ asks for
    const reg_entry* regs[MAX_OPERANDS];
    const reg_entry* base_reg;
    const reg_entry* index_reg;
    int log2_scale_factor;
    int seg; // number of the segment register written, or none
    uint8_t prefix[MAX_PREFIXES];
    int prefixes;
    modrm_byte rm;
    sib_byte bi;
};

static i386_insn i;
static expressionS disp_expressions[MAX_EXPRESSIONS];
static expressionS im_expressions[MAX_EXPRESSIONS];
static int this_operand;

static constexpr const char* ordinal_names[] = {"first", "second", "third"};

// The templates of one mnemonic.
struct templates {
    const insn_template* start;
    const insn_template* end;
};
static hash_control op_hash, reg_hash, prefix_hash;
static const reg_entry* esp;
static const reg_entry* ebp;

static struct character_classes {
    char opcode_chars[256];   // in lower case
    char register_chars[256]; // the same
    bool operand_chars[256];
    bool identifier_chars[256];
} chars;

template <class T> static T in_class(const T (&table)[256], char c)
{
    return table[static_cast<unsigned char>(c)];
}

static void fill_character_classes()
{
    for (int c = 0; c < 128; ++c) {
        if (isalnum(c)) {
            chars.opcode_chars[c] = chars.register_chars[c] = char(tolower(c));
            chars.operand_chars[c] = chars.identifier_chars[c] = true;
        }
    }
    chars.opcode_chars['/'] = '/';
    for (unsigned char c : std::string_view("%$-+(,)*._~/<>|&^!:[@]"))
        chars.operand_chars[c] = true;
    for (unsigned char c : {'_', '.'})
        chars.identifier_chars[c] = true;
    // Names that only the assembler makes up.
    for (unsigned char c : {'\1', '\2'})
        chars.operand_chars[c] = true;
}

static void enter(hash_control& table, const char* name, const void* value)
{
    if (const char* failure = hash_insert(table, name, value))
        koda_fatal("Internal Error:  Can't hash %s: %s", name, failure);
}

void md_begin()
{
    op_hash = hash_new();
    reg_hash = hash_new();
    prefix_hash = hash_new();
    const insn_template* start = i386_optab.data();
    const insn_template* end = start + i386_optab.size();
    for (const insn_template* t = start; t != end; start = t) {
        while (t != end && strcmp(t->name, start->name) == 0)
            ++t;
        auto run = notes.make<templates>();
        *run = {start, t};
        enter(op_hash, start->name, run);
    }
    for (const reg_entry& entry : i386_regtab)
        enter(reg_hash, entry.reg_name, &entry);
    for (const prefix_entry& entry : i386_prefixtab)
        enter(prefix_hash, entry.prefix_name, &entry);
    esp = static_cast<const reg_entry*>(hash_find(reg_hash, "esp"));
    ebp = static_cast<const reg_entry*>(hash_find(reg_hash, "ebp"));
    fill_character_classes();
    for (segT segment : {text_section, data_section, bss_section})
        record_alignment(segment, 2);
}

void i386_print_statistics(FILE* stream)
{
    hash_print_statistics(stream, "i386 opcode", op_hash);
    hash_print_statistics(stream, "i386 register", reg_hash);
    hash_print_statistics(stream, "i386 prefix", prefix_hash);
}

// A character that has no business where it is, for a message.
static const char* output_invalid(char c)
{
    static char text[8];
    if (isprint(static_cast<unsigned char>(c)))
        snprintf(text, sizeof text, "'%c'", c);
    else
        snprintf(text, sizeof text, "(0x%x)", static_cast<unsigned char>(c));
    return text;
}

static bool is_string_instruction(const insn_template* t)
{
    switch (t->base_opcode) {
    case 0xa4:
    case 0xa6:
    case 0xaa:
    case 0xac:
    case 0xae:
    case 0x6c:
    case 0x6e:
    case 0xd7:
        return true;
    }
    return false;
}

// ---- Operands

// The register at *TEXT, which moves behind it; nullptr if there is none.
static const reg_entry* parse_register(char** text)
{
    constexpr size_t longest = 8;
    char name[longest + 1];
    size_t length = 0;
    char* p = *text;
    if (*p == '%')
        ++p;
    while (char c = in_class(chars.register_chars, *p)) {
        if (length == longest)
            return nullptr;
        name[length++] = c;
        ++p;
    }
    // The stack of the x87 counts in parentheses.
    if (length == 2 && *p == '(' && name[0] == 's' && name[1] == 't' && p[1] && p[2] == ')') {
        memcpy(name + length, p, 3);
        length += 3;
        p += 3;
    }
    name[length] = '\0';
    *text = p;
    return static_cast<const reg_entry*>(hash_find(reg_hash, name));
}

static uint32_t smallest_imm_type(offsetT n)
{
    if (n >= -128 && n <= 127)
        return ot_imm8 | ot_imm8s | ot_imm16 | ot_imm32;
    if (n >= 128 && n <= 255)
        return ot_imm8 | ot_imm16 | ot_imm32;
    if (n >= -32768 && n <= 65535)
        return ot_imm16 | ot_imm32;
    return ot_imm32;
}

// name@PLT, name@GOT, name@GOTOFF: removes the specifier from the text. Returns false after a
// complaint.
static bool take_reloc_specifier(char* text, int* code)
{
    char* at = strchr(text, '@');
    if (!at)
        return true;
    symbol_find_or_make("_GLOBAL_OFFSET_TABLE_");
    constexpr struct {
        std::string_view word;
        int code;
    } specifiers[] = {{"PLT", BFD_RELOC_386_PLT32},
                      {"GOTOFF", BFD_RELOC_386_GOTOFF},
                      {"GOT", BFD_RELOC_386_GOT32}};
    for (const auto& s : specifiers) {
        if (strncmp(at + 1, s.word.data(), s.word.size()) != 0)
            continue;
        const char* rest = at + 1 + s.word.size();
        memmove(at, rest, strlen(rest) + 1);
        *code = s.code;
        return true;
    }
    koda_bad("Bad reloc specifier '%s' in expression", at + 1);
    return false;
}

// Parses an expression, perhaps with a relocation specifier. Returns false after a complaint that
// leaves nothing to encode.
static bool parse_value(char* text, expressionS* value)
{
    int& code = i.disp_reloc[this_operand];
    code = BFD_RELOC_NONE;
    if (!take_reloc_specifier(text, &code))
        return false;
    input_line_pointer = text;
    expression(value);
    if (*input_line_pointer)
        koda_bad("Ignoring junk '%s' after expression", input_line_pointer);
    if (code != BFD_RELOC_386_GOTOFF)
        return true;
    if (value->X_op != O_symbol) {
        koda_bad("GOTOFF needs a symbol");
        return false;
    }
    // The distance to the table; the relocation finds back to what was asked for.
    if (!S_IS_EXTERNAL(value->X_add_symbol) && S_IS_DEFINED(value->X_add_symbol) &&
        is_normal_section(S_GET_SEGMENT(value->X_add_symbol)))
        section_symbol(S_GET_SEGMENT(value->X_add_symbol));
    value->X_op = O_subtract;
    value->X_op_symbol = GOT_symbol;
    code = BFD_RELOC_32;
    return true;
}

static bool immediate_operand(char* text)
{
    if (i.imm_operands == MAX_EXPRESSIONS) {
        koda_bad("only 1 or 2 immediate operands are allowed");
        return false;
    }
    expressionS* value = &im_expressions[i.imm_operands++];
    i.imms[this_operand] = value;
    if (!parse_value(text, value))
        return false;
    uint32_t& type = i.types[this_operand];
    if (value->X_op == O_absent) {
        koda_bad("missing or invalid immediate expression '%s' taken as 0", text);
        set_constant(value, 0);
        type |= ot_imm;
    } else if (value->X_op == O_constant) {
        type |= smallest_imm_type(value->X_add_number);
    } else if (value->X_op == O_big) {
        koda_bad("%s number invalid; zero assumed",
                 value->X_add_number > 0 ? "bignum" : "floating point");
        set_constant(value, 0);
        type |= ot_imm;
    } else {
        type |= ot_imm32;
    }
    if (i.suffix == 'b')
        type |= ot_imm8 | ot_imm8s | ot_imm16;
    else if (i.suffix == 'w')
        type |= ot_imm16;
    return true;
}

static bool displacement(char* text)
{
    expressionS* value = &disp_expressions[i.disp_operands++];
    i.disps[this_operand] = value;
    if (!parse_value(text, value))
        return false;
    uint32_t& type = i.types[this_operand];
    if (value->X_op == O_absent || value->X_op == O_big) {
        koda_bad("missing or invalid displacement '%s' taken as 0", text);
        set_constant(value, 0);
        type |= ot_disp;
    }
    if (value->X_op == O_constant) {
        offsetT n = value->X_add_number;
        type |= ot_disp32 | ot_abs32;
        if (n >= -128 && n <= 127)
            type |= ot_disp8 | ot_abs8;
    } else {
        type |= ot_disp32;
    }
    return true;
}

// (base,index,scale), from behind the opening parenthesis on.
static bool base_index_operand(char* p)
{
    char* whole = p;
    if (*p == '%') {
        char* name = p;
        if (!isalpha(static_cast<unsigned char>(p[1]))) {
            koda_bad("can't find base register name after '(%c'", *p);
            return false;
        }
        i.base_reg = parse_register(&p);
        if (!i.base_reg) {
            koda_bad("bad base register name ('%s')", name);
            return false;
        }
        if (*p != ',' && *p != ')') {
            koda_bad("expecting ',' or ')' after base register in `%s'", whole);
            return false;
        }
    }
    if (*p == ',') {
        ++p;
        if (*p == '%') {
            char* name = p;
            i.index_reg = parse_register(&p);
            if (!i.index_reg) {
                koda_bad("bad index register name ('%s')", name);
                return false;
            }
            if (*p == ',' && !isdigit(static_cast<unsigned char>(p[1]))) {
                koda_bad("can't find a scale factor after ','");
                return false;
            }
            p += *p == ',';
        } else if (!isdigit(static_cast<unsigned char>(*p))) {
            koda_bad("expecting index register or scale factor after ','; got '%c'", *p);
            return false;
        }
        if (*p != ')') {
            char* digits = p;
            long scale = strtol(p, &p, 10);
            if (*p != ')') {
                koda_bad("can't parse scale factor from '%s'", digits);
                return false;
            }
            if (scale != 1 && scale != 2 && scale != 4 && scale != 8) {
                koda_bad("expecting scale factor of 1, 2, 4, 8; got %ld", scale);
                return false;
            }
            i.log2_scale_factor = std::countr_zero(unsigned(scale));
        }
    }
    i.types[this_operand] |= ot_base_index;
    return true;
}

// The parenthesis that opens what the last byte closes, if registers stand behind it.
static char* find_base_index(char* text, char* end)
{
    if (end == text || end[-1] != ')')
        return nullptr;
    int depth = 0;
    for (char* p = end; p-- > text;) {
        if (*p == ')')
            ++depth;
        else if (*p == '(' && --depth == 0)
            return p[1] == '%' || p[1] == ',' ? p : nullptr;
    }
    return nullptr;
}

static bool memory_operand(char* text)
{
    if (i.mem_operands++ != 0) {
        koda_bad("more than 1 memory reference in instruction");
        return false;
    }
    uint32_t& type = i.types[this_operand];
    type |= i.suffix == 'b' ? ot_mem8 : i.suffix == 'w' ? ot_mem16 : ot_mem32;
    char* open = find_base_index(text, text + strlen(text));
    if (open) {
        if (!base_index_operand(open + 1))
            return false;
        *open = '\0';
    }
    if (open != text && !displacement(text))
        return false;

    const reg_entry* base = i.base_reg;
    const reg_entry* index = i.index_reg;
    if (base && index && !(base->reg_type & index->reg_type & ot_reg)) {
        koda_bad("register size mismatch in (base,index,scale) expression");
        return false;
    }
    if (base && !index && open == text && base->reg_type == (ot_reg16 | ot_port_dx)) {
        type = ot_port_dx;
        i.base_reg = nullptr;
        --i.mem_operands;
        return true;
    }
    if ((base && !(base->reg_type & ot_reg32)) || (index && !(index->reg_type & ot_reg32))) {
        koda_bad("base/index register must be 32 bit register");
        return false;
    }
    if (index && index == esp) {
        koda_bad("%s may not be used as an index register", index->reg_name);
        return false;
    }
    return true;
}

static bool is_memory_start(char c)
{
    return in_class(chars.identifier_chars, c) || c == '(' || c == '-';
}

static bool i386_operand(char* text)
{
    uint32_t& type = i.types[this_operand];
    if (*text == '*') {
        type |= ot_jump_absolute;
        ++text;
        if (*text == ' ')
            ++text;
    }
    if (*text == '$')
        return immediate_operand(text + 1);
    if (*text == '%') {
        char* end = text;
        const reg_entry* reg = parse_register(&end);
        bool segment = reg && (reg->reg_type & (ot_sreg2 | ot_sreg3));
        if (segment && *end == ':') {
            i.seg = reg->reg_num;
            text = end + 1;
            if (*text == '*') {
                type |= ot_jump_absolute;
                ++text;
            }
            if (!is_memory_start(*text)) {
                koda_bad("bad memory operand after segment override");
                return false;
            }
            return memory_operand(text);
        }
        if (!reg || *end) {
            koda_bad("bad register name ('%s')", text);
            return false;
        }
        type |= reg->reg_type;
        i.regs[this_operand] = reg;
        ++i.reg_operands;
        return true;
    }
    if (!is_memory_start(*text)) {
        koda_bad("invalid char %s begining %s operand '%s'", output_invalid(*text),
                 ordinal_names[this_operand], text);
        return false;
    }
    return memory_operand(text);
}

// Cuts the operands at their commas.
static bool parse_operands(char* p)
{
    for (;;) {
        while (*p == ' ' || *p == '\t')
            ++p;
        if (i.operands == MAX_OPERANDS) {
            koda_bad("spurious operands; (%d operands/instruction max)", MAX_OPERANDS);
            return false;
        }
        const char* ordinal = ordinal_names[i.operands];
        if (*p && !in_class(chars.operand_chars, *p)) {
            koda_bad("invalid character %s before %s operand", output_invalid(*p), ordinal);
            return false;
        }
        char* start = p;
        int depth = 0;
        for (; *p && (depth > 0 || *p != ','); ++p) {
            if (*p == '(')
                ++depth;
            else if (*p == ')')
                --depth;
            else if (!in_class(chars.operand_chars, *p) && *p != ' ' && *p != '\t') {
                koda_bad("invalid character %s in %s operand", output_invalid(*p), ordinal);
                return false;
            }
        }
        if (depth != 0) {
            koda_bad("unbalanced parenthesis in %s operand.", ordinal);
            return false;
        }
        bool last = !*p;
        if (p == start) {
            koda_bad(last ? "expecting operand after ','; got nothing"
                          : "expecting operand before ','; got nothing");
            return false;
        }
        char* end = p;
        while (end[-1] == ' ' || end[-1] == '\t')
            --end;
        *end = '\0';
        this_operand = i.operands++;
        if (!i386_operand(start))
            return false;
        if (last)
            return true;
        ++p;
    }
}

// ---- Matching

// What an operand has in common with what a template takes; 0 if it does not fit.
static uint32_t match(uint32_t given, uint32_t wanted)
{
    constexpr uint32_t exact = ot_jump_absolute | ot_base_index | ot_mem8;
    uint32_t overlap = given & wanted;
    return (given & exact) == (overlap & exact) ? overlap : 0;
}

// Two registers have to be of one size, unless the template wants different ones.
static bool sizes_agree(const uint32_t overlaps[], const uint32_t wanted[], int a, int b)
{
    // An accumulator has the size that was written.
    auto size_of = [&](int n) {
        return (overlaps[n] & ot_acc ? i.types[n] : overlaps[n]) & ot_reg;
    };
    auto sizes_wanted = [&](int n) { return wanted[n] & ot_acc ? ot_reg : wanted[n] & ot_reg; };
    uint32_t size_a = size_of(a);
    uint32_t size_b = size_of(b);
    if (!size_a || !size_b)
        return true;
    uint32_t shared_wish = sizes_wanted(a) & sizes_wanted(b);
    return shared_wish ? (size_a & size_b & shared_wish) != 0 : (size_a & size_b) == 0;
}

// The reverse order is told by the direction bits of the opcode.
static bool matches(const insn_template* t, uint32_t overlaps[], uint32_t* reversed)
{
    *reversed = 0;
    if (t->operands != i.operands)
        return false;
    if (i.operands == 0)
        return true;
    overlaps[0] = match(i.types[0], t->operand_types[0]);
    if (i.operands == 1)
        return overlaps[0] != 0;
    overlaps[1] = match(i.types[1], t->operand_types[1]);
    if (!overlaps[0] || !overlaps[1] || !sizes_agree(overlaps, t->operand_types, 0, 1)) {
        *reversed = t->opcode_modifier & (om_d | om_float_d);
        if (!*reversed)
            return false;
        const uint32_t turned[] = {t->operand_types[1], t->operand_types[0]};
        overlaps[0] = match(i.types[0], turned[0]);
        overlaps[1] = match(i.types[1], turned[1]);
        return overlaps[0] && overlaps[1] && sizes_agree(overlaps, turned, 0, 1);
    }
    if (i.operands == 2)
        return true;
    overlaps[2] = match(i.types[2], t->operand_types[2]);
    return overlaps[2] && sizes_agree(overlaps, t->operand_types, 0, 2) &&
           sizes_agree(overlaps, t->operand_types, 1, 2);
}

static char suffix_of(const reg_entry* reg)
{
    return reg->reg_type & ot_reg8 ? 'b' : reg->reg_type & ot_reg16 ? 'w' : 'l';
}

// Settle the size that the instruction works with.
static bool choose_suffix(const uint32_t overlaps[])
{
    if (i.tm->opcode_modifier & (om_data16 | om_data32)) {
        if (i.suffix) {
            koda_bad("extraneous opcode suffix given");
            return false;
        }
        i.suffix = i.tm->opcode_modifier & om_data16 ? 'w' : 'l';
        return true;
    }
    if (!i.suffix) {
        // A port or a count does not tell the size of the data.
        for (int n = 0; n < i.operands; ++n)
            if (i.regs[n] && (i.types[n] & ot_reg) && (overlaps[n] & (ot_reg | ot_acc)))
                i.suffix = suffix_of(i.regs[n]);
        return true;
    }
    if (i.operands > 0) {
        const reg_entry* last = i.regs[i.operands - 1];
        if (last && (last->reg_type & ot_reg) && (overlaps[i.operands - 1] & (ot_reg | ot_acc))) {
            bool byte = last->reg_type & ot_reg8;
            if (i.suffix == 'b' ? !byte && last->reg_num >= 4 : byte)
                koda_bad("register does not match opcode suffix");
        }
    }
    return true;
}

// Give an immediate that may have several sizes that of the instruction.
static bool size_immediate(uint32_t wanted, uint32_t* type)
{
    if (!(*type & ot_imm) || std::has_single_bit(wanted & ot_imm))
        return true;
    switch (i.suffix) {
    case 'b':
        *type = ot_imm8 | ot_imm8s;
        return true;
    case 'w':
        *type = ot_imm16;
        return true;
    case 'l':
        *type = ot_imm32;
        return true;
    }
    if (!std::has_single_bit(*type & ot_imm)) {
        koda_bad("no opcode suffix given; can't determine immediate size");
        return false;
    }
    i.suffix = 'l';
    return true;
}

static bool match_template(const templates* candidates)
{
    uint32_t overlaps[MAX_OPERANDS] = {};
    uint32_t reversed = 0;
    const insn_template* t = candidates->start;
    while (t != candidates->end && !matches(t, overlaps, &reversed))
        ++t;
    if (t == candidates->end) {
        koda_bad("operands given don't match any known 386 instruction");
        return false;
    }
    i.tm = t;
    i.base_opcode = t->base_opcode;
    if (reversed)
        i.base_opcode |= reversed & om_d ? 0x2 : 0x400;
    if (!choose_suffix(overlaps))
        return false;
    for (int n = 0; n < i.operands; ++n) {
        if (!size_immediate(t->operand_types[n], &overlaps[n]))
            return false;
        i.types[n] = overlaps[n];
        if (i.regs[n] && (overlaps[n] & ot_implicit_reg) && !(overlaps[n] & ot_reg))
            --i.reg_operands;
    }
    return true;
}

// ---- Encoding

static bool add_prefix(uint8_t byte)
{
    if (i.prefixes == MAX_PREFIXES)
        return false;
    i.prefix[i.prefixes++] = byte;
    return true;
}

static bool add_size_prefix()
{
    uint32_t modifier = i.tm->opcode_modifier;
    if (!i.suffix) {
        if (modifier & om_w) {
            koda_bad("no opcode suffix given and no register operands; can't size instruction");
            return false;
        }
        return true;
    }
    if (i.suffix == 'b')
        return true;
    if (modifier & om_w)
        i.base_opcode |= 1;
    if ((i.suffix == 'w') == flag_16bit_code)
        return true;
    // The x87 and MMX know no operand size, and distances see to it themselves.
    bool sized = !(modifier & (om_jump | om_jump_byte | om_jump_dword | om_jump_intersegment)) &&
                 !((i.types[0] | i.types[1]) & ot_mmx) && (i.base_opcode & 0xf8) != 0xd8 &&
                 (i.base_opcode >> 8 & 0xf8) != 0xd8;
    if (sized && !add_prefix(DATA_PREFIX)) {
        koda_bad("%d prefixes given and 'w' opcode suffix gives too many prefixes", MAX_PREFIXES);
        return false;
    }
    return true;
}

enum segment_number { es_segment, cs_segment, ss_segment, ds_segment, fs_segment, gs_segment };
static constexpr struct {
    const char* seg_name;
    uint8_t seg_prefix;
} segments[] = {{"es", 0x26}, {"cs", 0x2e}, {"ss", 0x36}, {"ds", 0x3e}, {"fs", 0x64}, {"gs", 0x65}};

// The segment that the processor takes by itself.
static int default_segment()
{
    constexpr uint8_t esp_number = 4;
    constexpr uint8_t ebp_number = 5;
    bool sib = i.rm.regmem == 4 && i.rm.mode != 3;
    uint8_t base = sib ? i.bi.base : i.rm.regmem;
    bool stack =
        (sib && base == esp_number) || (base == ebp_number && (i.rm.mode == 1 || i.rm.mode == 2));
    return stack ? ss_segment : ds_segment;
}

static bool add_segment_prefix(int usual)
{
    if (i.seg == none || i.seg == usual || add_prefix(segments[i.seg].seg_prefix))
        return true;
    koda_bad("%d prefixes given and %s segment override gives too many prefixes", MAX_PREFIXES,
             segments[i.seg].seg_name);
    return false;
}

// The encoding has a displacement of this size, if only 0.
static void need_displacement(int operand, uint32_t type)
{
    if (!i.disps[operand]) {
        expressionS* value = &disp_expressions[i.disp_operands++];
        *value = {};
        set_constant(value, 0);
        i.disps[operand] = value;
    }
    i.types[operand] = (i.types[operand] & ~(ot_disp | ot_abs8 | ot_abs16 | ot_abs32)) | type;
}

static uint8_t mode_from_disp_size(uint32_t type)
{
    return type & ot_disp8 ? 1 : type & ot_disp32 ? 2 : 0;
}

static void encode_memory(int operand)
{
    uint32_t& type = i.types[operand];
    if (!i.base_reg) {
        i.rm.mode = 0;
        need_displacement(operand, ot_disp32);
        if (i.index_reg) {
            i.rm.regmem = 4;
            i.bi = {5, i.index_reg->reg_num, uint8_t(i.log2_scale_factor)};
        } else {
            i.rm.regmem = 5;
        }
        return;
    }
    if (i.base_reg == ebp && !i.disps[operand])
        need_displacement(operand, ot_disp8);
    i.rm.mode = mode_from_disp_size(type);
    i.rm.regmem = i.base_reg->reg_num;
    if (i.index_reg) {
        i.rm.regmem = 4;
        i.bi = {i.base_reg->reg_num, i.index_reg->reg_num, uint8_t(i.log2_scale_factor)};
    } else if (i.base_reg == esp) {
        i.bi = {4, 4, 0};
    }
}

static void encode_two_registers()
{
    constexpr uint32_t in_reg_field =
        ot_control | ot_debug | ot_test | ot_sreg2 | ot_sreg3 | ot_mmx;
    int source = i.types[0] & ot_modrm_reg ? 0 : 1;
    int destination = source + 1;
    i.rm.mode = 3;
    if (i.types[destination] & in_reg_field)
        std::swap(source, destination);
    i.rm.regmem = i.regs[destination]->reg_num;
    i.rm.reg = i.regs[source]->reg_num;
}

static void encode_modrm()
{
    uint8_t extension = i.tm->extension_opcode;
    if (i.reg_operands == 2) {
        encode_two_registers();
    } else {
        int memory = none, reg = none;
        for (int n = 0; n < i.operands; ++n) {
            if ((i.types[n] & ot_mem) && memory == none)
                memory = n;
            if ((i.types[n] & ot_modrm_reg) && i.regs[n] && reg == none)
                reg = n;
        }
        i.rm.mode = 3;
        if (memory != none)
            encode_memory(memory);
        if (reg != none)
            (extension != no_extension ? i.rm.regmem : i.rm.reg) = i.regs[reg]->reg_num;
    }
    if (extension != no_extension)
        i.rm.reg = extension;
}

// The registers that the opcode holds. Returns false after a complaint.
static bool encode_short_forms()
{
    uint32_t modifier = i.tm->opcode_modifier;
    if (modifier & om_short_form) {
        int operand = i.types[0] & (ot_reg | ot_float_reg) ? 0 : 1;
        i.base_opcode += i.regs[operand]->reg_num;
    } else if (modifier & om_short_form_w) {
        i.base_opcode |= i.regs[1]->reg_num;
        if (i.suffix != 'b')
            i.base_opcode |= 8;
    } else if (modifier & om_seg2_short_form) {
        constexpr uint32_t pop_segment = 0x07;
        if (i.base_opcode == pop_segment && i.regs[0]->reg_num == cs_segment) {
            koda_bad("you can't 'pop cs' on the 386.");
            return false;
        }
        i.base_opcode |= i.regs[0]->reg_num * 8u;
    } else if (modifier & om_seg3_short_form) {
        if (i.regs[0]->reg_num == gs_segment)
            i.base_opcode |= 8;
    }
    return true;
}

static bool encode_operands()
{
    uint32_t modifier = i.tm->opcode_modifier;
    if (modifier & om_copy_reg_to_third) {
        i.regs[2] = i.regs[1];
        i.types[2] = i.types[1];
        i.reg_operands = 2;
    } else if (modifier & om_copy_reg_to_second) {
        i.regs[1] = i.regs[0];
        i.types[1] = i.types[0];
        i.reg_operands = 2;
    }
    if ((modifier & om_reverse_reg_regmem) && i.reg_operands == 2) {
        int first = i.types[0] & ot_reg ? 0 : 1;
        std::swap(i.regs[first], i.regs[first + 1]);
    }
    if (!encode_short_forms())
        return false;

    bool absolute_form = (i.base_opcode & ~3u) == 0xa0 && i.disp_operands > 0;
    if (modifier & om_modrm)
        encode_modrm();
    if (((modifier & om_modrm) && i.rm.mode != 3) || absolute_form) {
        if (flag_16bit_code && !add_prefix(ADDR_PREFIX)) {
            koda_bad("%d prefixes given and address size override gives too many prefixes",
                     MAX_PREFIXES);
            return false;
        }
        return add_segment_prefix(absolute_form ? int(ds_segment) : default_segment());
    }
    return true;
}

// ---- Output

// The bytes of an instruction, and what of them is still open.
class instruction_bytes {
public:
    void byte(unsigned value) { bytes[length++] = char(value); }

    void prefixes()
    {
        for (int n = 0; n < i.prefixes; ++n)
            byte(i.prefix[n]);
    }

    void opcode(uint32_t value)
    {
        for (int shift = 24; shift > 0; shift -= 8)
            if (value >> shift)
                byte(value >> shift);
        byte(value);
    }

    void number(offsetT value, int size)
    {
        number_to_chars_littleendian(bytes + length, value, size);
        length += size;
    }

    void value(const expressionS* expression, int size, bool pcrel, int r_type)
    {
        if (expression->X_op == O_constant && !pcrel) {
            number(expression->X_add_number, size);
            return;
        }
        open[opens++] = {length, size, pcrel, r_type, *expression};
        number(0, size);
    }

    void emit() const
    {
        char* place = frag_more(length);
        memcpy(place, bytes, size_t(length));
        for (int n = 0; n < opens; ++n) {
            const open_value& o = open[n];
            fix_new_exp(frag_now, int(place - frag_now->fr_literal) + o.where, o.size, &o.value,
                        o.pcrel, o.r_type);
        }
    }

    int length = 0;

private:
    struct open_value {
        int where, size;
        bool pcrel;
        int r_type;
        expressionS value;
    };
    char bytes[32];
    open_value open[2 * MAX_EXPRESSIONS];
    int opens = 0;
};

static void output_jump()
{
    const expressionS* target = i.disps[0];
    bool always = i.base_opcode == 0xeb;
    instruction_bytes out;
    out.prefixes();
    if (target->X_op == O_constant) {
        offsetT n = target->X_add_number;
        if (n >= -128 && n <= 127) {
            out.byte(i.base_opcode);
            out.number(n, 1);
        } else {
            out.opcode(always ? 0xe9 : 0x0f10 + i.base_opcode);
            if (flag_16bit_code && (n < -32768 || n > 32767))
                koda_bad("16-bit jump out of range");
            out.number(n, flag_16bit_code ? 2 : 4);
        }
        out.emit();
        return;
    }
    symbolS* symbol = target->X_add_symbol;
    offsetT offset = target->X_add_number;
    if (target->X_op != O_symbol) {
        symbol = make_expr_symbol(target);
        offset = 0;
    }
    if (flag_16bit_code)
        out.byte(DATA_PREFIX);
    constexpr int longest = 6;
    frag_grow(out.length + longest);
    out.emit();
    char* opcode = frag_more(1);
    *opcode = char(i.base_opcode);
    frag_var(rs_machine_dependent, longest - 1, 1, always ? unconditional_jump : conditional_jump,
             symbol, offset, opcode);
}

// loop, jcxz: the count that they use depends on the address size.
static void output_byte_jump()
{
    instruction_bytes out;
    out.prefixes();
    uint32_t modifier = i.tm->opcode_modifier;
    if (modifier & (flag_16bit_code ? om_data32 : om_data16))
        out.byte(ADDR_PREFIX);
    out.opcode(i.base_opcode);
    const expressionS* target = i.disps[0];
    if (target->X_op == O_constant) {
        offsetT n = target->X_add_number;
        if (n < -128 || n > 127)
            koda_bad("loop/jecx only takes byte displacement; %lu shortened to %d",
                     long(uint32_t(n)), static_cast<signed char>(n));
        out.number(n, 1);
    } else {
        out.value(target, 1, true, reloc(1, true, i.disp_reloc[0]));
    }
    out.emit();
}

static void output_call()
{
    instruction_bytes out;
    out.prefixes();
    if (flag_16bit_code)
        out.byte(DATA_PREFIX);
    out.opcode(i.base_opcode);
    const expressionS* target = i.disps[0];
    if (target->X_op == O_constant)
        out.number(target->X_add_number, 4);
    else
        out.value(target, 4, true, reloc(4, true, i.disp_reloc[0]));
    out.emit();
}

static void output_intersegment_jump()
{
    if (i.imms[0]->X_op != O_constant) {
        koda_bad("can't handle non absolute segment in long call/jmp");
        return;
    }
    instruction_bytes out;
    if (flag_16bit_code)
        out.byte(DATA_PREFIX);
    out.opcode(i.base_opcode);
    out.value(i.imms[1], 4, false, BFD_RELOC_32);
    out.number(i.imms[0]->X_add_number, 2);
    out.emit();
}

static bool is_distance_to_got(const expressionS* value)
{
    if (!GOT_symbol || value->X_add_symbol != GOT_symbol)
        return false;
    return value->X_op == O_symbol ||
           (value->X_op == O_add && value->X_op_symbol->sy_value.X_op == O_subtract);
}

static void output_immediate(instruction_bytes& out, int operand)
{
    const expressionS* value = i.imms[operand];
    uint32_t type = i.types[operand];
    int size = type & (ot_imm8 | ot_imm8s) ? 1 : type & ot_imm16 ? 2 : 4;
    if (value->X_op == O_constant) {
        warn_if_truncated(value->X_add_number, size);
        out.number(value->X_add_number, size);
    } else if (size == 4 && is_distance_to_got(value)) {
        // Code adds this to the address of the instruction, the linker counts from the field.
        expressionS distance = *value;
        distance.X_add_number = wrapping_add(distance.X_add_number, out.length);
        out.value(&distance, size, false, BFD_RELOC_386_GOTPC);
    } else {
        out.value(value, size, false, reloc(size, false, i.disp_reloc[operand]));
    }
}

static void output_general()
{
    instruction_bytes out;
    out.prefixes();
    out.opcode(i.base_opcode);
    if (i.tm->opcode_modifier & om_modrm) {
        out.byte(unsigned(i.rm.regmem | i.rm.reg << 3 | i.rm.mode << 6));
        if (i.rm.regmem == 4 && i.rm.mode != 3)
            out.byte(unsigned(i.bi.base | i.bi.index << 3 | i.bi.scale << 6));
    }
    for (int n = 0; n < i.operands; ++n) {
        if (!i.disps[n])
            continue;
        int size = i.types[n] & (ot_disp8 | ot_abs8) ? 1 : i.types[n] & ot_disp16 ? 2 : 4;
        int code = i.disp_reloc[n];
        out.value(i.disps[n], size, false, code == BFD_RELOC_NONE ? int(BFD_RELOC_32) : code);
    }
    for (int n = 0; n < i.operands; ++n)
        if (i.imms[n])
            output_immediate(out, n);
    out.emit();
}

static void output_instruction()
{
    uint32_t modifier = i.tm->opcode_modifier;
    if (modifier & om_jump)
        output_jump();
    else if (modifier & om_jump_byte)
        output_byte_jump();
    else if (modifier & om_jump_dword)
        output_call();
    else if (modifier & om_jump_intersegment)
        output_intersegment_jump();
    else
        output_general();
}

// ---- The instruction as a whole

// Returns false after a complaint.
static bool add_written_prefix(const prefix_entry* prefix, const char* name)
{
    if (!prefix) {
        koda_bad("no such opcode prefix ('%s')", name);
        return false;
    }
    for (int n = 0; n < i.prefixes; ++n) {
        if (i.prefix[n] == prefix->prefix_code) {
            koda_bad("same prefix used twice; you don't really want this!");
            return false;
        }
    }
    if (!add_prefix(prefix->prefix_code)) {
        koda_bad("too many opcode prefixes");
        return false;
    }
    return true;
}

static const prefix_entry* find_prefix(const char* name)
{
    return static_cast<const prefix_entry*>(hash_find(prefix_hash, name));
}

// Passes the prefixes, which a '/' or a blank ends, and the mnemonic. Returns the mnemonic, cut
// off, or nullptr after a complaint.
static char* parse_mnemonic(char** line)
{
    char* p = *line;
    for (;;) {
        char* start = p;
        for (; *p && *p != ' ' && *p != '\t' && *p != '/'; ++p) {
            char c = in_class(chars.opcode_chars, *p);
            if (!c) {
                koda_bad("invalid character %s in opcode", output_invalid(*p));
                return nullptr;
            }
            *p = c;
        }
        char end = *p;
        *p = '\0';
        if (end)
            ++p;
        *line = p;
        if (end == '/') {
            if (!*start) {
                koda_bad("expecting prefix; got nothing");
                return nullptr;
            }
            if (!add_written_prefix(find_prefix(start), start))
                return nullptr;
            continue;
        }
        if (!*start) {
            koda_bad("expecting opcode; got nothing");
            return nullptr;
        }
        if (end && isalpha(static_cast<unsigned char>(*p))) {
            if (const prefix_entry* prefix = find_prefix(start)) {
                if (!add_written_prefix(prefix, start))
                    return nullptr;
                continue;
            }
        }
        return start;
    }
}

static const templates* find_templates(char* mnemonic)
{
    auto find = [mnemonic] { return static_cast<const templates*>(hash_find(op_hash, mnemonic)); };
    if (const templates* exact = find())
        return exact;
    char* last = mnemonic + strlen(mnemonic) - 1;
    char suffix = std::exchange(*last, '\0');
    const templates* found = nullptr;
    if (suffix == 'b' || suffix == 'w' || suffix == 'l') {
        found = find();
        i.suffix = suffix;
    } else if (suffix == 's') {
        // filds and its kin, as compilers write them: the form for words has no suffix.
        constexpr uint32_t word_integer = 0xdf;
        found = find();
        if (found && found->start->base_opcode != word_integer)
            found = nullptr;
    }
    *last = suffix;
    return found;
}

// The operands of a string instruction are implied, but the source may lie in another segment.
static bool take_source_segment(char* operands)
{
    for (char* p = operands; (p = strchr(p, '%')); ++p) {
        char* end = p;
        const reg_entry* reg = parse_register(&end);
        if (!reg || !(reg->reg_type & (ot_sreg2 | ot_sreg3)) || *end != ':')
            continue;
        if (strncmp(end + 1, "(%esi)", 6) == 0 || strncmp(end + 1, "(%ebx)", 6) == 0)
            i.seg = reg->reg_num;
    }
    return add_segment_prefix(ds_segment);
}

static void assemble(char* line)
{
    i = {};
    i.seg = none;
    char* mnemonic = parse_mnemonic(&line);
    if (!mnemonic)
        return;
    const templates* candidates = find_templates(mnemonic);
    if (!candidates) {
        koda_bad("no such 386 instruction: `%s'", mnemonic);
        return;
    }
    bool string = is_string_instruction(candidates->start);
    for (int n = 0; n < i.prefixes; ++n) {
        if ((i.prefix[n] == REPE_PREFIX || i.prefix[n] == REPNE_PREFIX) && !string) {
            koda_bad("expecting string instruction after rep/repne");
            return;
        }
    }
    while (*line == ' ' || *line == '\t')
        ++line;
    if (*line && !(string ? take_source_segment(line) : parse_operands(line)))
        return;
    if (!match_template(candidates) || !add_size_prefix())
        return;
    if (i.operands > 0 && !encode_operands())
        return;
    // The breakpoint has a shorter form.
    if (i.base_opcode == 0xcd && i.imms[0]->X_op == O_constant && i.imms[0]->X_add_number == 3) {
        i.base_opcode = 0xcc;
        i.imms[0] = nullptr;
    }
    output_instruction();
}

void md_assemble(char* line)
{
    char* saved = input_line_pointer;
    assemble(line);
    input_line_pointer = saved;
}
