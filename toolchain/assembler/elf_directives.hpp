// What ELF adds: sections with types, sizes and kinds of symbols, notes.
#pragma once

#include "statements.hpp"

#include <span>

extern const std::span<const pseudo_typeS> elf_pseudo_table;

void elf_begin();
void elf_file_symbol(const char* name);
void elf_copy_symbol_attributes(symbolS* destination, const symbolS* source);
void elf_s_set_size(symbolS* symbol, offsetT size);
void elf_s_set_align(symbolS* symbol, offsetT align); // of a common symbol
void elf_frob_symbol(symbolS* symbol, bool* punt);    // last changes; PUNT: leave it out
void elf_frob_file();

// Remembers the present section for .previous.
void obj_elf_section_change_hook();
// Gives a new section of debugging entries the one that describes the others.
void obj_elf_init_stab_section(segT segment);

// SIZE bytes at a multiple of 2^ALIGN in a subsegment of .bss, named by SYMBOL.
void allocate_in_bss(symbolS* symbol, offsetT size, int align, int subsegment);
