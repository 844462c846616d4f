// Assembles an instruction: reads its operands, finds the matching template, and writes the bytes.
#pragma once

#include "../expressions.hpp"
#include "instruction_set.hpp"

#include <string_table.hpp>

constexpr int MAX_OPERANDS = 3;
constexpr int MAX_EXPRESSIONS = 2; // of each kind in an instruction: displacements, immediates
constexpr int MAX_PREFIXES = 5;
constexpr int none = -1;

struct modrm_byte {
    uint8_t regmem, reg, mode;
};

struct sib_byte {
    uint8_t base, index, scale;
};

struct i386_insn {
    const insn_template* tm;
    uint32_t base_opcode;
    char suffix; // b, w, l or 0
    int operands;
    int reg_operands, disp_operands, mem_operands, imm_operands;
    uint32_t types[MAX_OPERANDS]; // as written; match_template() keeps what the template accepts
    expressionS* disps[MAX_OPERANDS];
    expressionS* imms[MAX_OPERANDS];
    int disp_reloc[MAX_OPERANDS]; // relocation code from a specifier such as @GOT
    const reg_entry* regs[MAX_OPERANDS];
    const reg_entry* base_reg;
    const reg_entry* index_reg;
    int log2_scale_factor;
    bool named_number; // the displacement is a number, but was written as a symbol
    int seg;           // number of the segment register before a ':', or none
    uint8_t prefix[MAX_PREFIXES];
    int prefixes;
    modrm_byte rm;
    sib_byte bi;
};

extern i386_insn insn;
extern hash_control reg_hash;
extern expressionS disp_expressions[MAX_EXPRESSIONS];
extern expressionS im_expressions[MAX_EXPRESSIONS];

// Functions that return bool return false after reporting an error, unless noted.

void enter(hash_control& table, const char* name, const void* value); // ends the run on failure
void operands_begin();
bool parse_operands(char* text);              // separated by commas; changes the text
const reg_entry* parse_register(char** text); // moves *TEXT past the name; nullptr: unknown
const char* output_invalid(char c);           // describes an invalid character for a message

// The templates of one mnemonic.
struct templates {
    const insn_template* start;
    const insn_template* end;
};
bool match_template(const templates* candidates); // chooses the first one that accepts the operands

enum register_number { esp_number = 4, ebp_number = 5 };
enum segment_number { es_segment, cs_segment, ss_segment, ds_segment, fs_segment, gs_segment };

bool add_prefix(uint8_t byte);      // returns false, without a message, if there are too many
bool add_segment_prefix(int usual); // only if an operand names a segment other than USUAL
bool encode_instruction();
void output_instruction();
