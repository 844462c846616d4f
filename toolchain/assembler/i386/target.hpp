// The part of the assembler that depends on the target: the i386 with ELF relocations.
#pragma once

#include "../fixups.hpp"
#include "../statements.hpp"

#include <span>

extern const std::span<const pseudo_typeS> md_pseudo_table;
extern const char md_shortopts[];
bool md_parse_option(int option); // false: unknown option
void md_show_usage(FILE* stream);

void md_begin();              // once, before the first line
void md_assemble(char* line); // one instruction
void i386_print_statistics(FILE* stream);

extern bool flag_16bit_code;                    // .code16
extern symbolS* GOT_symbol;                     // _GLOBAL_OFFSET_TABLE_; null: not used yet
symbolS* md_undefined_symbol(const char* name); // nullptr if NAME is not special
// Replaces a symbol by its distance from the global offset table.
void make_got_relative(expressionS* symbol);
// Parses @GOTOFF after a symbol in data, as in jump tables of position-independent code.
void md_data_specifier(expressionS* value);

// Jumps. A jump to a symbol first stores its distance in one byte, and may grow. Its fragment's
// fr_subtype is one of these kinds, plus 0, 1 or 2 if the distance is stored in 1, 2 or 4 bytes.
enum { conditional_jump = 4, unconditional_jump = 8 };
struct relax_type {
    int rlx_forward; // longest distances, from the byte after the opcode
    int rlx_backward;
    int rlx_length; // additional bytes, compared with the shortest form
    int rlx_more;   // fr_subtype of the next longer form; 0: none
};
extern const relax_type md_relax_table[];
// Called once for each jump. A jump to another section or to a weak symbol gets its long form.
void md_estimate_size_before_relax(fragS* fragment, segT segment);
void md_convert_frag(fragS* fragment); // writes the jump in its final size

// For tables of long jumps to labels that are too far away for a .word (see broken_word). A short
// jump at the start of each table leads past its end.
constexpr int md_short_jump_size = 2;
constexpr int md_long_jump_size = 5;
void md_create_short_jump(char* bytes, addressT from, addressT to);
void md_create_long_jump(char* bytes, addressT from, addressT to, fragS* fragment, symbolS* target,
                         offsetT offset);

// Fills the gap of COUNT bytes after FRAGMENT's fixed bytes with instructions that do nothing. If
// COUNT is over 15, changes nothing: FRAGMENT already repeats a one-byte instruction there.
void i386_align_code(fragS* fragment, int count);

// Reads a floating-point number of type f, d or x. Returns an error text or nullptr.
const char* md_atof(int type, char* bytes, int* size);

void md_apply_fix3(fixS* fixup, offsetT value);
addressT md_pcrel_from(const fixS* fixup);
void i386_validate_fix(fixS* fixup);
// Whether the relocation can refer to the symbol's section instead of the symbol.
bool tc_i386_fix_adjustable(const fixS* fixup);
bool names_linker_table(int r_type); // whether the relocation refers to a table made by the linker
int reloc(int size, bool pcrel, int other);
arelent* tc_gen_reloc(fixS* fixup);
