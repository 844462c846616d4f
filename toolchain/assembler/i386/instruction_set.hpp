// The instruction set as data: what each form of an instruction accepts and how it is encoded.
#pragma once

#include <cstdint>
#include <span>

// Types of operands. An insn_template has a set of allowed types for each operand.
enum operand_type : uint32_t {
    ot_reg8 = 0x1, // general registers
    ot_reg16 = 0x2,
    ot_reg32 = 0x4,
    ot_imm8 = 0x8,   // immediates
    ot_imm8s = 0x10, // an immediate byte that the processor extends with its sign
    ot_imm16 = 0x20,
    ot_imm32 = 0x40,
    ot_imm1 = 0x80,   // the constant 1, which the encoding implies
    ot_disp8 = 0x200, // displacements
    ot_disp16 = 0x400,
    ot_disp32 = 0x800,
    ot_mem8 = 0x1000,       // memory that an instruction with the suffix b uses
    ot_mem16 = 0x2000,      // memory that an instruction with the suffix w uses
    ot_mem32 = 0x4000,      // memory used by an instruction with the suffix l or without a suffix
    ot_base_index = 0x8000, // memory with a base or an index register
    ot_port_dx = 0x10000,
    ot_shift_cl = 0x20000,
    ot_control = 0x40000,
    ot_debug = 0x80000,
    ot_test = 0x100000,
    ot_float_reg = 0x200000,
    ot_float_acc = 0x400000, // the top of the x87 stack
    ot_sreg2 = 0x800000,     // es, cs, ss, ds
    ot_sreg3 = 0x1000000,    // fs, gs
    ot_acc = 0x2000000,
    ot_jump_absolute = 0x4000000, // written with a *
    ot_abs8 = 0x8000000,          // constant displacements
    ot_abs16 = 0x10000000,
    ot_abs32 = 0x20000000,
    ot_mmx = 0x40000000,

    ot_reg = ot_reg8 | ot_reg16 | ot_reg32,
    ot_imm = ot_imm8 | ot_imm8s | ot_imm16 | ot_imm32,
    ot_disp = ot_disp8 | ot_disp16 | ot_disp32,
    ot_mem = ot_disp | ot_mem8 | ot_mem16 | ot_mem32 | ot_base_index,
    // Registers that the encoding implies.
    ot_implicit_reg = ot_port_dx | ot_shift_cl | ot_float_acc | ot_acc,
    ot_modrm_reg = ot_reg | ot_control | ot_debug | ot_test | ot_sreg2 | ot_sreg3 | ot_mmx,
};

enum opcode_modifier : uint32_t {
    om_w = 0x1,                   // bit 0 of the opcode is 0 for bytes, 1 for larger operands
    om_d = 0x2,                   // bit 1 of the opcode reverses the operands
    om_short_form = 0x10,         // the opcode contains the number of a register
    om_short_form_w = 0x20,       // like om_short_form, and bit 3 of the opcode is 0 for bytes
    om_seg2_short_form = 0x40,    // the opcode contains the number of a segment register, times 8
    om_seg3_short_form = 0x80,    // bit 3 of the opcode selects gs instead of fs
    om_jump = 0x100,              // a jump whose distance may need more than a byte
    om_jump_intersegment = 0x200, // a jump or call to a segment and an offset
    om_float_d = 0x400,           // bit 10 of the opcode reverses the operands (x87)
    om_no_modrm = 0x800,
    om_modrm = 0x1000,
    om_copy_reg_to_third = 0x2000,
    om_jump_byte = 0x4000,           // a jump whose distance is always a byte
    om_jump_dword = 0x8000,          // a call, whose distance always has 32 bits
    om_reverse_reg_regmem = 0x10000, // two registers swap their fields in the ModR/M byte
    om_data16 = 0x20000,             // the mnemonic implies the suffix w
    om_data32 = 0x40000,             // the mnemonic implies the suffix l
    om_copy_reg_to_second = 0x80000,
};

// One form of an instruction. The forms of a mnemonic are adjacent; the first match is used, so
// shorter ones come first.
struct insn_template {
    const char* name;
    int operands;
    uint32_t base_opcode;     // up to three bytes, the first one highest
    uint8_t extension_opcode; // for the reg field of the ModR/M byte
    uint32_t opcode_modifier;
    uint32_t operand_types[3];
};
constexpr uint8_t no_extension = 0xff;

struct reg_entry {
    const char* reg_name;
    uint32_t reg_type;
    uint8_t reg_num;
};

struct prefix_entry {
    const char* prefix_name;
    uint8_t prefix_code;
};

constexpr uint8_t DATA_PREFIX = 0x66; // switches between 16-bit and 32-bit operands
constexpr uint8_t ADDR_PREFIX = 0x67; // switches between 16-bit and 32-bit addresses
constexpr uint8_t REPE_PREFIX = 0xf3;
constexpr uint8_t REPNE_PREFIX = 0xf2;

extern const std::span<const insn_template> i386_optab;
extern const std::span<const reg_entry> i386_regtab;
extern const std::span<const prefix_entry> i386_prefixtab;
