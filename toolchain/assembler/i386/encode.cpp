// Encodes the chosen template with its operands, and emits the bytes.
#include "instruction.hpp"
#include "target.hpp"

#include "../directives.hpp"
#include "../object_file.hpp"

#include <utility>

bool add_prefix(uint8_t byte)
{
    if (insn.prefixes == MAX_PREFIXES)
        return false;
    insn.prefix[insn.prefixes++] = byte;
    return true;
}

static bool may_need_size_prefix()
{
    uint32_t modifier = insn.tm->opcode_modifier;
    if (modifier & (om_jump | om_jump_byte | om_jump_dword | om_jump_intersegment))
        return false; // output_jump() and similar functions add the prefix
    constexpr uint32_t x87 = 0xd8;
    constexpr uint32_t x87_mask = 0xf8;
    if (((insn.types[0] | insn.types[1]) & ot_mmx) || (insn.base_opcode & x87_mask) == x87 ||
        (insn.base_opcode >> 8 & x87_mask) == x87)
        return false;
    if (modifier & om_data16)
        return true;
    // Some system instructions always work on 16 bits, without a prefix.
    uint32_t registers = 0;
    for (uint32_t type : insn.tm->operand_types)
        registers |= type;
    return (registers & ot_reg) != ot_reg16 || (registers & (ot_sreg2 | ot_sreg3));
}

static bool add_size_prefix()
{
    uint32_t modifier = insn.tm->opcode_modifier;
    if (!insn.suffix) {
        if (modifier & om_w) {
            koda_bad("no opcode suffix given and no register operands; can't size instruction");
            return false;
        }
        // Without a suffix, `cmp $1,(%eax)' compares two or four bytes. Warn, because the user may
        // want to compare one.
        if (insn.operands == 2 && insn.tm->operand_types[0] == ot_imm8s)
            koda_warn("no opcode suffix given; `%c' assumed", flag_16bit_code ? 'w' : 'l');
        return true;
    }
    if (insn.suffix == 'b')
        return true;
    if (modifier & om_w)
        insn.base_opcode |= 1;
    if ((insn.suffix == 'w') == flag_16bit_code)
        return true;
    if (may_need_size_prefix() && !add_prefix(DATA_PREFIX)) {
        koda_bad("%d prefixes given and 'w' opcode suffix gives too many prefixes", MAX_PREFIXES);
        return false;
    }
    return true;
}

static constexpr struct {
    const char* seg_name;
    uint8_t seg_prefix;
} segments[] = {{"es", 0x26}, {"cs", 0x2e}, {"ss", 0x36}, {"ds", 0x3e}, {"fs", 0x64}, {"gs", 0x65}};

// The segment that the processor uses without a prefix.
static int default_segment()
{
    bool sib = insn.rm.regmem == 4 && insn.rm.mode != 3;
    uint8_t base = sib ? insn.bi.base : insn.rm.regmem;
    bool stack = (sib && base == esp_number) ||
                 (base == ebp_number && (insn.rm.mode == 1 || insn.rm.mode == 2));
    return stack ? ss_segment : ds_segment;
}

bool add_segment_prefix(int usual)
{
    if (insn.seg == none || insn.seg == usual || add_prefix(segments[insn.seg].seg_prefix))
        return true;
    koda_bad("%d prefixes given and %s segment override gives too many prefixes", MAX_PREFIXES,
             segments[insn.seg].seg_name);
    return false;
}

// Sets the size of the operand's displacement to TYPE. Adds a displacement of 0 if it has none.
static void need_displacement(int operand, uint32_t type)
{
    if (!insn.disps[operand]) {
        expressionS* value = &disp_expressions[insn.disp_operands++];
        *value = {};
        set_constant(value, 0);
        insn.disps[operand] = value;
    }
    insn.types[operand] = (insn.types[operand] & ~(ot_disp | ot_abs8 | ot_abs16 | ot_abs32)) | type;
}

static uint8_t mode_from_disp_size(uint32_t type)
{
    return type & ot_disp8 ? 1 : type & ot_disp32 ? 2 : 0;
}

static void encode_memory(int operand)
{
    uint32_t& type = insn.types[operand];
    if (!insn.base_reg) {
        insn.rm.mode = 0;
        need_displacement(operand, ot_disp32);
        if (insn.index_reg) {
            insn.rm.regmem = 4;
            insn.bi = {5, insn.index_reg->reg_num, uint8_t(insn.log2_scale_factor)};
        } else {
            insn.rm.regmem = 5;
        }
        return;
    }
    if (insn.base_reg->reg_num == ebp_number && !insn.disps[operand])
        need_displacement(operand, ot_disp8);
    insn.rm.mode = mode_from_disp_size(type);
    insn.rm.regmem = insn.base_reg->reg_num;
    if (insn.index_reg) {
        insn.rm.regmem = 4;
        insn.bi = {insn.base_reg->reg_num, insn.index_reg->reg_num,
                   uint8_t(insn.log2_scale_factor)};
    } else if (insn.base_reg->reg_num == esp_number) {
        insn.bi = {4, 4, 0};
    }
}

static void encode_two_registers()
{
    constexpr uint32_t in_reg_field =
        ot_control | ot_debug | ot_test | ot_sreg2 | ot_sreg3 | ot_mmx;
    int source = insn.types[0] & ot_modrm_reg ? 0 : 1;
    int destination = source + 1;
    insn.rm.mode = 3;
    if (insn.types[destination] & in_reg_field)
        std::swap(source, destination);
    insn.rm.regmem = insn.regs[destination]->reg_num;
    insn.rm.reg = insn.regs[source]->reg_num;
}

static void encode_modrm()
{
    uint8_t extension = insn.tm->extension_opcode;
    if (insn.reg_operands == 2) {
        encode_two_registers();
    } else {
        int memory = none, reg = none;
        for (int n = 0; n < insn.operands; ++n) {
            if ((insn.types[n] & ot_mem) && memory == none)
                memory = n;
            if ((insn.types[n] & ot_modrm_reg) && insn.regs[n] && reg == none)
                reg = n;
        }
        insn.rm.mode = 3;
        if (memory != none)
            encode_memory(memory);
        if (reg != none)
            (extension != no_extension ? insn.rm.regmem : insn.rm.reg) = insn.regs[reg]->reg_num;
    }
    if (extension != no_extension)
        insn.rm.reg = extension;
}

// Adds registers to the opcode. Returns false after reporting an error.
static bool encode_short_forms()
{
    uint32_t modifier = insn.tm->opcode_modifier;
    if (modifier & om_short_form) {
        int operand = insn.types[0] & (ot_reg | ot_float_reg) ? 0 : 1;
        insn.base_opcode += insn.regs[operand]->reg_num;
    } else if (modifier & om_short_form_w) {
        insn.base_opcode |= insn.regs[1]->reg_num;
        if (insn.suffix != 'b')
            insn.base_opcode |= 8;
    } else if (modifier & om_seg2_short_form) {
        constexpr uint32_t pop_segment = 0x07;
        if (insn.base_opcode == pop_segment && insn.regs[0]->reg_num == cs_segment) {
            koda_bad("you can't 'pop cs' on the 386.");
            return false;
        }
        insn.base_opcode |= insn.regs[0]->reg_num * 8u;
    } else if (modifier & om_seg3_short_form) {
        if (insn.regs[0]->reg_num == gs_segment)
            insn.base_opcode |= 8;
    }
    return true;
}

static bool encode_operands()
{
    uint32_t modifier = insn.tm->opcode_modifier;
    if (modifier & om_copy_reg_to_third) {
        insn.regs[2] = insn.regs[1];
        insn.types[2] = insn.types[1];
        insn.reg_operands = 2;
    } else if (modifier & om_copy_reg_to_second) {
        insn.regs[1] = insn.regs[0];
        insn.types[1] = insn.types[0];
        insn.reg_operands = 2;
    }
    if ((modifier & om_reverse_reg_regmem) && insn.reg_operands == 2) {
        int first = insn.types[0] & ot_reg ? 0 : 1;
        std::swap(insn.regs[first], insn.regs[first + 1]);
    }
    if (!encode_short_forms())
        return false;

    bool absolute_form = (insn.base_opcode & ~3u) == 0xa0 && insn.disp_operands > 0;
    if (modifier & om_modrm)
        encode_modrm();
    if (((modifier & om_modrm) && insn.rm.mode != 3) || absolute_form) {
        if (flag_16bit_code && !add_prefix(ADDR_PREFIX)) {
            koda_bad("%d prefixes given and address size override gives too many prefixes",
                     MAX_PREFIXES);
            return false;
        }
        return add_segment_prefix(absolute_form ? int(ds_segment) : default_segment());
    }
    return true;
}

bool encode_instruction()
{
    if (!add_size_prefix() || (insn.operands > 0 && !encode_operands()))
        return false;
    // `int $3' has a shorter form.
    if (insn.base_opcode == 0xcd && insn.imms[0]->X_op == O_constant &&
        insn.imms[0]->X_add_number == 3) {
        insn.base_opcode = 0xcc;
        insn.imms[0] = nullptr;
    }
    return true;
}

// ---- Output

// The bytes of an instruction, and the values in them that need fixups.
class instruction_bytes {
public:
    void byte(unsigned value) { bytes[length++] = char(value); }

    void prefixes()
    {
        for (int n = 0; n < insn.prefixes; ++n)
            byte(insn.prefix[n]);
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

// A number as the target of a jump is a distance, not an address. Warns if it was written as a
// symbol: then the programmer probably meant an address.
static offsetT distance_of(const expressionS* target)
{
    if (insn.named_number)
        koda_warn("%s", target_is_distance);
    return target->X_add_number;
}

static void output_jump()
{
    const expressionS* target = insn.disps[0];
    bool always = insn.base_opcode == 0xeb;
    instruction_bytes out;
    out.prefixes();
    if (target->X_op == O_constant) {
        offsetT n = distance_of(target);
        if (n >= -128 && n <= 127) {
            out.byte(insn.base_opcode);
            out.number(n, 1);
        } else {
            out.opcode(always ? 0xe9 : 0x0f10 + insn.base_opcode);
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
    *opcode = char(insn.base_opcode);
    frag_var(rs_machine_dependent, longest - 1, 1, always ? unconditional_jump : conditional_jump,
             symbol, offset, opcode);
}

// loop and jcxz: the address size selects %cx or %ecx as the counter.
static void output_byte_jump()
{
    instruction_bytes out;
    out.prefixes();
    if (insn.suffix == (flag_16bit_code ? 'l' : 'w'))
        out.byte(ADDR_PREFIX);
    out.opcode(insn.base_opcode);
    const expressionS* target = insn.disps[0];
    if (target->X_op == O_constant) {
        offsetT n = distance_of(target);
        if (n < -128 || n > 127)
            koda_bad("loop/jecx only takes byte displacement; %lu shortened to %d",
                     long(uint32_t(n)), static_cast<signed char>(n));
        out.number(n, 1);
    } else {
        out.value(target, 1, true, reloc(1, true, insn.disp_reloc[0]));
    }
    out.emit();
}

static void output_call()
{
    instruction_bytes out;
    out.prefixes();
    if (flag_16bit_code)
        out.byte(DATA_PREFIX);
    out.opcode(insn.base_opcode);
    const expressionS* target = insn.disps[0];
    // A number after call is a distance. After calll, which compilers write, it is an address.
    if (target->X_op == O_constant && insn.suffix != 'l')
        out.number(distance_of(target), 4);
    else
        out.value(target, 4, true, reloc(4, true, insn.disp_reloc[0]));
    out.emit();
}

static void output_intersegment_jump()
{
    if (insn.imms[0]->X_op != O_constant) {
        koda_bad("can't handle non absolute segment in long call/jmp");
        return;
    }
    instruction_bytes out;
    if (flag_16bit_code)
        out.byte(DATA_PREFIX);
    out.opcode(insn.base_opcode);
    out.value(insn.imms[1], 4, false, BFD_RELOC_32);
    out.number(insn.imms[0]->X_add_number, 2);
    out.emit();
}

static bool is_distance_to_got(const expressionS* value)
{
    if (!GOT_symbol || value->X_add_symbol != GOT_symbol)
        return false;
    return value->X_op == O_symbol ||
           (value->X_op == O_add && value->X_op_symbol->sy_value.X_op == O_subtract);
}

// In `addl $_GLOBAL_OFFSET_TABLE_, %ebx`, the operand means the distance from the start of the
// instruction to the table. But the linker computes the distance from the operand to the table. So
// this function adds out.length, the number of bytes before the operand.
static void output_distance_to_got(instruction_bytes& out, expressionS distance)
{
    distance.X_add_number = wrapping_add(distance.X_add_number, out.length);
    out.value(&distance, 4, false, BFD_RELOC_386_GOTPC);
}

static void output_displacement(instruction_bytes& out, int operand)
{
    const expressionS* value = insn.disps[operand];
    uint32_t type = insn.types[operand];
    int size = type & (ot_disp8 | ot_abs8) ? 1 : type & ot_disp16 ? 2 : 4;
    int code = insn.disp_reloc[operand];
    if (size == 4 && code == BFD_RELOC_NONE && is_distance_to_got(value))
        output_distance_to_got(out, *value);
    else
        out.value(value, size, false, code == BFD_RELOC_NONE ? int(BFD_RELOC_32) : code);
}

static void output_immediate(instruction_bytes& out, int operand)
{
    const expressionS* value = insn.imms[operand];
    uint32_t type = insn.types[operand];
    int size = type & (ot_imm8 | ot_imm8s) ? 1 : type & ot_imm16 ? 2 : 4;
    if (value->X_op == O_constant) {
        warn_if_truncated(value->X_add_number, size);
        out.number(value->X_add_number, size);
    } else if (size == 4 && is_distance_to_got(value)) {
        output_distance_to_got(out, *value);
    } else {
        out.value(value, size, false, reloc(size, false, insn.disp_reloc[operand]));
    }
}

static void output_general()
{
    instruction_bytes out;
    uint32_t opcode = insn.base_opcode;
    // A wait comes before the prefixes, which would otherwise apply to it.
    constexpr uint32_t wait = 0x9b;
    if (opcode >> 8 == wait) {
        out.byte(wait);
        opcode &= 0xff;
    }
    out.prefixes();
    out.opcode(opcode);
    if (insn.tm->opcode_modifier & om_modrm) {
        out.byte(unsigned(insn.rm.regmem | insn.rm.reg << 3 | insn.rm.mode << 6));
        if (insn.rm.regmem == 4 && insn.rm.mode != 3)
            out.byte(unsigned(insn.bi.base | insn.bi.index << 3 | insn.bi.scale << 6));
    }
    for (int n = 0; n < insn.operands; ++n)
        if (insn.disps[n])
            output_displacement(out, n);
    for (int n = 0; n < insn.operands; ++n)
        if (insn.imms[n])
            output_immediate(out, n);
    out.emit();
}

void output_instruction()
{
    uint32_t modifier = insn.tm->opcode_modifier;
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
