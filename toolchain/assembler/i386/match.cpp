// Chooses the form and the operand size of an instruction.
#include "instruction.hpp"
#include "target.hpp"

#include <bit>

// The types that an operand and a template have in common; 0 if they do not match.
static uint32_t match(uint32_t given, uint32_t wanted)
{
    constexpr uint32_t exact = ot_jump_absolute | ot_base_index | ot_mem8;
    uint32_t overlap = given & wanted;
    // `jmp x` jumps to x. Only `jmp *x` reads the target from the memory at x. An operand with a
    // register needs no *.
    constexpr uint32_t indirect = ot_jump_absolute | ot_base_index | ot_reg;
    if (wanted & ot_jump_absolute && !(given & indirect))
        return 0;
    bool fits = (given & exact) == (overlap & exact) && overlap != ot_jump_absolute;
    return fits ? overlap : 0;
}

// Two registers must have the same size, unless the template requires different sizes.
static bool sizes_agree(const uint32_t overlaps[], const uint32_t wanted[], int a, int b)
{
    // An accumulator in the template has no size, so use that of the given register.
    auto size_of = [&](int n) {
        return (overlaps[n] & ot_acc ? insn.types[n] : overlaps[n]) & ot_reg;
    };
    auto sizes_wanted = [&](int n) { return wanted[n] & ot_acc ? ot_reg : wanted[n] & ot_reg; };
    uint32_t size_a = size_of(a);
    uint32_t size_b = size_of(b);
    if (!size_a || !size_b)
        return true;
    uint32_t allowed = sizes_wanted(a) & sizes_wanted(b);
    return allowed ? (size_a & size_b & allowed) != 0 : (size_a & size_b) == 0;
}

// Whether T accepts the operands. Some templates have a modifier that also allows the reverse
// order. *REVERSED is this modifier if the operands fit only in reverse order, otherwise 0.
static bool matches(const insn_template* t, uint32_t overlaps[], uint32_t* reversed)
{
    *reversed = 0;
    if (t->operands != insn.operands)
        return false;
    if (insn.operands == 0)
        return true;
    // A far target in memory needs no *, but may have one.
    bool far = t->base_opcode == 0xff && (t->extension_opcode == 3 || t->extension_opcode == 5);
    overlaps[0] =
        match(far ? insn.types[0] & ~ot_jump_absolute : insn.types[0], t->operand_types[0]);
    if (insn.operands == 1)
        return overlaps[0] != 0;
    overlaps[1] = match(insn.types[1], t->operand_types[1]);
    if (!overlaps[0] || !overlaps[1] || !sizes_agree(overlaps, t->operand_types, 0, 1)) {
        *reversed = t->opcode_modifier & (om_d | om_float_d);
        if (!*reversed)
            return false;
        const uint32_t turned[] = {t->operand_types[1], t->operand_types[0]};
        overlaps[0] = match(insn.types[0], turned[0]);
        overlaps[1] = match(insn.types[1], turned[1]);
        return overlaps[0] && overlaps[1] && sizes_agree(overlaps, turned, 0, 1);
    }
    if (insn.operands == 2)
        return true;
    overlaps[2] = match(insn.types[2], t->operand_types[2]);
    return overlaps[2] && sizes_agree(overlaps, t->operand_types, 0, 2) &&
           sizes_agree(overlaps, t->operand_types, 1, 2);
}

static char suffix_of(const reg_entry* reg)
{
    return reg->reg_type & ot_reg8 ? 'b' : reg->reg_type & ot_reg16 ? 'w' : 'l';
}

// Chooses the operand size of the instruction.
static bool choose_suffix(const uint32_t overlaps[])
{
    if (insn.tm->opcode_modifier & (om_data16 | om_data32)) {
        char implied = insn.tm->opcode_modifier & om_data16 ? 'w' : 'l';
        if (insn.suffix && insn.suffix != implied) {
            koda_bad("extraneous opcode suffix given");
            return false;
        }
        insn.suffix = implied;
        return true;
    }
    // The last register that is neither a port nor a shift count determines the operand size.
    const reg_entry* reg = nullptr;
    // The suffix `b' makes %ecx mean %cl, but only if the template has a byte form.
    bool can_use_low_byte = insn.tm->opcode_modifier & (om_w | om_short_form_w);
    bool has_sizes = false;
    for (int n = 0; n < insn.operands; ++n) {
        if (!insn.regs[n] || !(insn.types[n] & ot_reg) || !(overlaps[n] & (ot_reg | ot_acc)))
            continue;
        reg = insn.regs[n];
        // Only %eax, %ecx, %edx and %ebx have a low byte. In a byte instruction, the number of
        // %esi means %dh.
        can_use_low_byte &= (reg->reg_type & ot_reg8) || reg->reg_num < 4;
        has_sizes = insn.tm->operand_types[n] & (ot_reg32 | ot_acc);
    }
    if (!reg)
        return true;
    if (!insn.suffix) {
        insn.suffix = suffix_of(reg);
        return true;
    }
    bool byte = reg->reg_type & ot_reg8;
    if (insn.suffix == 'b' ? !byte && !can_use_low_byte : byte)
        koda_bad("register does not match opcode suffix");
    else if (insn.suffix == 'l' && (reg->reg_type & ot_reg16) && has_sizes)
        koda_warn("the suffix `l' selects %%e%s, not %%%s", reg->reg_name, reg->reg_name);
    return true;
}

// If an immediate can have several sizes, gives it the operand size of the instruction.
static bool size_immediate(uint32_t wanted, uint32_t* type)
{
    if (!(*type & ot_imm) || std::has_single_bit(wanted & ot_imm))
        return true;
    switch (insn.suffix) {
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
    // With om_w, the size could also be a byte, so there is no default: add_size_prefix() will
    // report an error.
    if (!(insn.tm->opcode_modifier & om_w))
        insn.suffix = 'l';
    return true;
}

bool match_template(const templates* candidates)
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
    insn.tm = t;
    insn.base_opcode = t->base_opcode;
    if (reversed)
        insn.base_opcode |= reversed & om_d ? 0x2 : 0x400;
    if (!choose_suffix(overlaps))
        return false;
    for (int n = 0; n < insn.operands; ++n) {
        if (!size_immediate(t->operand_types[n], &overlaps[n]))
            return false;
        insn.types[n] = overlaps[n];
        if (insn.regs[n] && (overlaps[n] & ot_implicit_reg) && !(overlaps[n] & ot_reg))
            --insn.reg_operands;
    }
    return true;
}
