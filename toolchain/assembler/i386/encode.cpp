// From the chosen template and its operands to bytes, which go to the fragment at once.
#include "instruction.hpp"
#include "target.hpp"

#include "../directives.hpp"
#include "../object_file.hpp"

#include <utility>

bool add_prefix(uint8_t byte)
{
    if (i.prefixes == MAX_PREFIXES)
        return false;
    i.prefix[i.prefixes++] = byte;
    return true;
}

// Whether the operand-size prefix means anything to the instruction.
static bool has_operand_size()
{
    uint32_t modifier = i.tm->opcode_modifier;
    if (modifier & (om_jump | om_jump_byte | om_jump_dword | om_jump_intersegment))
        return false; // these see to it themselves
    constexpr uint32_t x87 = 0xd8;
    constexpr uint32_t x87_mask = 0xf8;
    if (((i.types[0] | i.types[1]) & ot_mmx) || (i.base_opcode & x87_mask) == x87 ||
        (i.base_opcode >> 8 & x87_mask) == x87)
        return false;
    if (modifier & om_data16)
        return true;
    // System instructions that work on 16 bits at any rate.
    uint32_t registers = 0;
    for (uint32_t type : i.tm->operand_types)
        registers |= type;
    return (registers & ot_reg) != ot_reg16 || (registers & (ot_sreg2 | ot_sreg3));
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
    if (has_operand_size() && !add_prefix(DATA_PREFIX)) {
        koda_bad("%d prefixes given and 'w' opcode suffix gives too many prefixes", MAX_PREFIXES);
        return false;
    }
    return true;
}

static constexpr struct {
    const char* seg_name;
    uint8_t seg_prefix;
} segments[] = {{"es", 0x26}, {"cs", 0x2e}, {"ss", 0x36}, {"ds", 0x3e}, {"fs", 0x64}, {"gs", 0x65}};

// The segment that the processor takes by itself.
static int default_segment()
{
    bool sib = i.rm.regmem == 4 && i.rm.mode != 3;
    uint8_t base = sib ? i.bi.base : i.rm.regmem;
    bool stack =
        (sib && base == esp_number) || (base == ebp_number && (i.rm.mode == 1 || i.rm.mode == 2));
    return stack ? ss_segment : ds_segment;
}

bool add_segment_prefix(int usual)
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
    if (i.base_reg->reg_num == ebp_number && !i.disps[operand])
        need_displacement(operand, ot_disp8);
    i.rm.mode = mode_from_disp_size(type);
    i.rm.regmem = i.base_reg->reg_num;
    if (i.index_reg) {
        i.rm.regmem = 4;
        i.bi = {i.base_reg->reg_num, i.index_reg->reg_num, uint8_t(i.log2_scale_factor)};
    } else if (i.base_reg->reg_num == esp_number) {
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

bool encode_instruction()
{
    if (!add_size_prefix() || (i.operands > 0 && !encode_operands()))
        return false;
    // The breakpoint has a shorter form.
    if (i.base_opcode == 0xcd && i.imms[0]->X_op == O_constant && i.imms[0]->X_add_number == 3) {
        i.base_opcode = 0xcc;
        i.imms[0] = nullptr;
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

void output_instruction()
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
