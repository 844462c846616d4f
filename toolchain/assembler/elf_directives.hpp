// ELF directives: section types, symbol types and sizes, notes.
#pragma once

#include "statements.hpp"

#include <span>

extern const std::span<const pseudo_typeS> elf_pseudo_table;

void elf_begin();
void elf_file_symbol(const char* name);
void elf_copy_symbol_attributes(symbolS* destination, const symbolS* source);
void elf_s_set_size(symbolS* symbol, offsetT size);
void elf_s_set_align(symbolS* symbol, offsetT align); // for common symbols
void elf_frob_symbol(symbolS* symbol, bool* punt); // final changes; sets *PUNT to omit the symbol
void elf_frob_file();

// Saves the current section for .previous.
void obj_elf_section_change_hook();
// Adds the header entry to a new section of stabs.
void obj_elf_init_stab_section(segT segment);

// Reserves SIZE bytes, aligned to 2^ALIGN, in a subsegment of .bss, and defines SYMBOL there.
void allocate_in_bss(symbolS* symbol, offsetT size, int align, int subsegment);
