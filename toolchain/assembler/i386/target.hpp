// What the assembler asks of its target, the i386 with the relocations of ELF.
#pragma once

#include "../fixups.hpp"
#include "../statements.hpp"

#include <span>

extern const std::span<const pseudo_typeS> md_pseudo_table;
extern const char md_shortopts[];
bool md_parse_option(int option); // false: it is none of ours
void md_show_usage(FILE* stream);

void md_begin();              // once, before the first line
void md_assemble(char* line); // one instruction
void i386_print_statistics(FILE* stream);

extern bool flag_16bit_code;                    // .code16
extern symbolS* GOT_symbol;                     // _GLOBAL_OFFSET_TABLE_, once mentioned
symbolS* md_undefined_symbol(const char* name); // nullptr: it is like any other
void make_got_relative(expressionS* symbol);    // its distance from the global offset table
// Passes a @GOTOFF behind a symbol in data: tables of jumps in position-independent code have it.
void md_data_specifier(expressionS* value);

// Jumps. One whose target is a symbol starts with a byte of distance and may grow. The state of
// its fragment is one of the kinds, plus 0 for a byte, 1 for a word, 2 for a long distance.
enum { conditional_jump = 4, unconditional_jump = 8 };
struct relax_type {
    int rlx_forward; // the longest distances, counted from the byte behind the opcode
    int rlx_backward;
    int rlx_length; // bytes more than the shortest form
    int rlx_more;   // the next larger state, 0: none
};
extern const relax_type md_relax_table[];
// Called once for each jump: one that leaves the section is made long at once.
void md_estimate_size_before_relax(fragS* fragment, segT segment);
void md_convert_frag(fragS* fragment); // writes the form it has grown to

// The jumps of a .word table.
constexpr int md_short_jump_size = 2;
constexpr int md_long_jump_size = 5;
void md_create_short_jump(char* bytes, addressT from, addressT to);
void md_create_long_jump(char* bytes, addressT from, addressT to, fragS* fragment, symbolS* target,
                         offsetT offset);

// Fill COUNT bytes behind the fixed part with instructions that do nothing, if there are any of
// that length.
void i386_align_code(fragS* fragment, int count);

// Reads a floating number of type f, d or x at the reader's position. Returns an error text.
const char* md_atof(int type, char* bytes, int* size);

// Fixups.
void md_apply_fix3(fixS* fixup, offsetT value);
addressT md_pcrel_from(const fixS* fixup);
void i386_validate_fix(fixS* fixup);
bool tc_i386_fix_adjustable(const fixS* fixup); // may refer to the section instead of the symbol
bool names_linker_table(int r_type); // the value is a place in a table that the linker makes
int reloc(int size, bool pcrel, int other);
arelent* tc_gen_reloc(fixS* fixup);
