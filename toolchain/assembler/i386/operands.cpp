// Parses operands into types, registers and expressions.
#include "instruction.hpp"
#include "target.hpp"

#include <bit>
#include <cctype>

expressionS disp_expressions[MAX_EXPRESSIONS];
expressionS im_expressions[MAX_EXPRESSIONS];

static int this_operand;
hash_control reg_hash;

static constexpr const char* ordinal_names[] = {"first", "second", "third"};

static struct character_classes {
    char register_chars[256]; // the same character in lower case; 0: not in names of registers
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
            chars.register_chars[c] = char(tolower(c));
            chars.operand_chars[c] = chars.identifier_chars[c] = true;
        }
    }
    for (unsigned char c : std::string_view("%$-+(,)*._~/<>|&^!:[@]"))
        chars.operand_chars[c] = true;
    for (unsigned char c : {'_', '.'})
        chars.identifier_chars[c] = true;
}

void operands_begin()
{
    reg_hash = hash_new();
    for (const reg_entry& entry : i386_regtab)
        enter(reg_hash, entry.reg_name, &entry);
    fill_character_classes();
}

const char* output_invalid(char c)
{
    static char text[8];
    if (isprint(static_cast<unsigned char>(c)))
        snprintf(text, sizeof text, "'%c'", c);
    else
        snprintf(text, sizeof text, "(0x%x)", static_cast<unsigned char>(c));
    return text;
}

const reg_entry* parse_register(char** text)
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
    // x87 registers are written st(N).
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

// Removes @PLT, @GOT or @GOTOFF from the text. Returns false after reporting an error.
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

// Parses an expression, which may have a relocation specifier. Returns false if the specifier
// is wrong.
static bool parse_value(char* text, expressionS* value)
{
    int& code = insn.disp_reloc[this_operand];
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
    // This subtracts _GLOBAL_OFFSET_TABLE_ from the value. i386_validate_fix() recognizes such a
    // difference and gives it a GOTOFF relocation.
    make_got_relative(value);
    code = BFD_RELOC_32;
    return true;
}

static bool immediate_operand(char* text)
{
    if (insn.imm_operands == MAX_EXPRESSIONS) {
        koda_bad("only 1 or 2 immediate operands are allowed");
        return false;
    }
    expressionS* value = &im_expressions[insn.imm_operands++];
    insn.imms[this_operand] = value;
    if (!parse_value(text, value))
        return false;
    uint32_t& type = insn.types[this_operand];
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
    if (insn.suffix == 'b')
        type |= ot_imm8 | ot_imm8s | ot_imm16;
    else if (insn.suffix == 'w')
        type |= ot_imm16;
    return true;
}

static bool displacement(char* text)
{
    expressionS* value = &disp_expressions[insn.disp_operands++];
    insn.disps[this_operand] = value;
    if (!parse_value(text, value))
        return false;
    uint32_t& type = insn.types[this_operand];
    if (value->X_op == O_absent || value->X_op == O_big) {
        koda_bad("missing or invalid displacement '%s' taken as 0", text);
        set_constant(value, 0);
        type |= ot_disp;
    }
    if (value->X_op == O_constant) {
        insn.named_number = is_name_beginner(*text);
        offsetT n = value->X_add_number;
        type |= ot_disp32 | ot_abs32;
        if (n >= -128 && n <= 127)
            type |= ot_disp8 | ot_abs8;
    } else {
        type |= ot_disp32;
    }
    return true;
}

// Parses (base,index,scale); P is after the opening parenthesis.
static bool base_index_operand(char* p)
{
    char* whole = p;
    if (*p == '%') {
        char* name = p;
        if (!isalpha(static_cast<unsigned char>(p[1]))) {
            koda_bad("can't find base register name after '(%c'", *p);
            return false;
        }
        insn.base_reg = parse_register(&p);
        if (!insn.base_reg) {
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
            insn.index_reg = parse_register(&p);
            if (!insn.index_reg) {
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
            // In `table(%eax,4)', %eax is the base, which is not multiplied.
            if (scale != 1 && !insn.index_reg)
                koda_warn("no index register for the scale factor %ld", scale);
            insn.log2_scale_factor = std::countr_zero(unsigned(scale));
        }
    }
    insn.types[this_operand] |= ot_base_index;
    return true;
}

// If the text ends with (base,index,scale), returns its opening parenthesis.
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
    if (insn.mem_operands++ != 0) {
        koda_bad("more than 1 memory reference in instruction");
        return false;
    }
    uint32_t& type = insn.types[this_operand];
    type |= insn.suffix == 'b' ? ot_mem8 : insn.suffix == 'w' ? ot_mem16 : ot_mem32;
    char* open = find_base_index(text, text + strlen(text));
    if (open) {
        if (!base_index_operand(open + 1))
            return false;
        *open = '\0';
    }
    if (open != text && !displacement(text))
        return false;

    const reg_entry* base = insn.base_reg;
    const reg_entry* index = insn.index_reg;
    if (base && index && !(base->reg_type & index->reg_type & ot_reg)) {
        koda_bad("register size mismatch in (base,index,scale) expression");
        return false;
    }
    if (base && !index && open == text && base->reg_type == (ot_reg16 | ot_port_dx)) {
        type = ot_port_dx;
        insn.base_reg = nullptr;
        --insn.mem_operands;
        return true;
    }
    if ((base && !(base->reg_type & ot_reg32)) || (index && !(index->reg_type & ot_reg32))) {
        koda_bad("base/index register must be 32 bit register");
        return false;
    }
    if (index && index->reg_num == esp_number) {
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
    uint32_t& type = insn.types[this_operand];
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
            insn.seg = reg->reg_num;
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
        insn.regs[this_operand] = reg;
        ++insn.reg_operands;
        return true;
    }
    if (!is_memory_start(*text)) {
        koda_bad("invalid char %s begining %s operand '%s'", output_invalid(*text),
                 ordinal_names[this_operand], text);
        return false;
    }
    return memory_operand(text);
}

bool parse_operands(char* p)
{
    for (;;) {
        while (*p == ' ' || *p == '\t')
            ++p;
        if (insn.operands == MAX_OPERANDS) {
            koda_bad("spurious operands; (%d operands/instruction max)", MAX_OPERANDS);
            return false;
        }
        const char* ordinal = ordinal_names[insn.operands];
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
        this_operand = insn.operands++;
        if (!i386_operand(start))
            return false;
        if (last)
            return true;
        ++p;
    }
}
